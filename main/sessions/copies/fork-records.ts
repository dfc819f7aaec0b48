import type { UserMessageRecord } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { ForkReceipt, RequestParams } from '../../../common/runtime/index.ts'
import type { AgentEffort, AgentPolicy, ExecutionPermission } from '../../../common/settings/index.ts'
import type { ForkOperation, ForkSource, TopicFiles } from '../../../common/workbench/index.ts'

/** By the folder that holds each kind of record. */
export type ToolRegistrations = Record<string, string>

/** All that is needed to finish a copy after a crash, as the source was when the user asked. */
export interface ForkRecord extends ForkOperation {
  /** The thread that the runtime's receipt names, while we haven't confirmed the copy. */
  reservedThreadId?: string
  source: ForkSource
  settings: { model?: string; effort: AgentEffort; permission: ExecutionPermission }
  assets: {
    topicFiles?: TopicFiles
    messages: Record<string, UserMessageRecord>
    attachmentIds: string[]
    policy?: AgentPolicy
    toolRegistrations?: ToolRegistrations
  }
  params: RequestParams<'thread/fork'>
}

export interface ForkState {
  /** By operation id. */
  sessionForks?: Record<string, ForkRecord>
  /** By the copy's id. */
  forkSources?: Record<string, ForkSource>
}

export interface ThreadOrigin {
  id: string
  forkedFromId?: string | null
}

export const forkConflict = (message: string) => new DesktopError('FORK_CONFLICT', message)

export function isUnfinished({ status }: ForkRecord): boolean {
  return status !== 'completed' && status !== 'failed'
}

export function unfinishedForks({ sessionForks = {} }: ForkState): ForkRecord[] {
  return Object.values(sessionForks).filter(isUnfinished)
}

export function findUnfinishedFork(state: ForkState, sourceSessionId: string): ForkRecord | undefined {
  return unfinishedForks(state).find(record => record.sourceSessionId === sourceSessionId)
}

/** Whether the thread is an unfinished copy, or might be one whose id we haven't learned yet. */
export function isIncompleteFork(state: ForkState, { id, forkedFromId }: ThreadOrigin): boolean {
  return unfinishedForks(state).some(({ sessionId, reservedThreadId, sourceSessionId }) =>
    sessionId || reservedThreadId
      ? id === sessionId || id === reservedThreadId
      : forkedFromId === sourceSessionId && !state.forkSources?.[id],
  )
}

export function isInUnfinishedFork(state: ForkState, sessionId: string): boolean {
  return findUnfinishedFork(state, sessionId) !== undefined || isIncompleteFork(state, { id: sessionId })
}

export function isReceiptOf(record: ForkRecord, receipt: ForkReceipt): boolean {
  return receipt.operationId === record.operationId && receipt.sourceThreadId === record.sourceSessionId
}

/** Returns whether the receipt named a thread for this copy. */
export function reserveThread(record: ForkRecord, receipt: ForkReceipt): boolean {
  if (!receipt.threadId || !isReceiptOf(record, receipt)) return false
  record.reservedThreadId = receipt.threadId
  return true
}

/** What the window may see of a record. */
export function operationOf(record: ForkRecord): ForkOperation {
  const { operationId, sourceSessionId, projectId, sessionId, name, status, message } = record
  return { operationId, sourceSessionId, projectId, sessionId, name, status, message }
}
