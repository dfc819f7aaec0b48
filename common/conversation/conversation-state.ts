import { isHitlOpen } from '../questions/index.ts'
import type { TurnStatus } from '../runtime/index.ts'
import type { GatewayFailure } from '../turn-failures/index.ts'
import type { ApprovalRequest } from './approvals.ts'
import type { DisplayItem } from './display-item.ts'
import type { SessionInteractions } from './interactions.ts'
import type { NavigationIndex } from './navigation.ts'
import type { RecoveryRecord } from './recovery-record.ts'

export const conversationStatuses = [
  'idle',
  'starting',
  'running',
  'stopping',
  'completed',
  'failed',
  'interrupted',
] as const
export type ConversationStatus = (typeof conversationStatuses)[number]
export type ActiveStatus = 'starting' | 'running' | 'stopping'
export type FinalStatus = 'completed' | 'failed' | 'interrupted'

export interface WorkspaceEntry {
  name: string
  kind: 'directory' | 'file'
}

export interface Workspace {
  /** The folder's real path. */
  path: string
  name: string
  /** Its top level, without hidden names and links. */
  entries: WorkspaceEntry[]
}

export interface ContextUsage {
  /** The tokens of the last model call. */
  used: number
  window: number
  /** Whole, from 0 to 100. */
  percent: number
  /** The runtime has dropped since. */
  stale?: boolean
}

/** Milliseconds since the epoch, where the runtime counts seconds. */
export interface TurnTiming {
  startedAt?: number
  completedAt?: number
  durationMs?: number
  status: TurnStatus
}

/** How long the model has been silent: 20 seconds, or that within a request of two minutes or more. */
export type ModelActivity = 'waiting' | 'long_running'

/** The state of one agent connection, as it is published and as the window draws it. */
export interface ConversationState {
  workspace: Workspace | null
  threadId: string | null
  /** The turn that runs or is being stopped. Only a recovery leaves an id beside a final status. */
  turnId: string | null
  status: ConversationStatus
  /** Oldest first. No two have the same id. */
  items: DisplayItem[]
  approvals: ApprovalRequest[]
  modelReady: boolean
  modelLabel: string
  /** The selection id of the bound model, else its model id. */
  model?: string
  error?: string
  /** The report that was raised for `error`; only together with it. */
  errorRecordId?: string
  /** Only together with `error`. */
  modelFailure?: GatewayFailure
  /** Only while the status is active. */
  modelActivity?: ModelActivity
  contextUsage?: ContextUsage
  /** By turn id. */
  turnTimings?: Record<string, TurnTiming>
  /** Finished turns that registered deliverables and whose items still wait for the runtime's history. */
  deliverablesPendingTurns?: string[]
  /** Absent for a thread that was read whole. */
  navigation?: NavigationIndex
  interactions?: SessionInteractions
  recovery?: RecoveryRecord
  /** The execution permission with which the thread was last started or resumed. */
  effectivePermission?: string
  /** Shown above the composer when an older thread lacks the web tools. */
  browserToolsNotice?: string
}

export function defaultConversationState(): ConversationState {
  return {
    workspace: null,
    threadId: null,
    turnId: null,
    status: 'idle',
    items: [],
    approvals: [],
    modelReady: false,
    modelLabel: 'DeepSeek · 测试模型',
  }
}

export function isActiveStatus(status: string | undefined): status is ActiveStatus {
  return status === 'starting' || status === 'running' || status === 'stopping'
}

export function isFinalStatus(status: string | undefined): status is FinalStatus {
  return status === 'completed' || status === 'failed' || status === 'interrupted'
}

/** A turn runs or an approval is pending. */
export function isOccupied({ status, approvals }: Pick<ConversationState, 'status' | 'approvals'>): boolean {
  return isActiveStatus(status) || approvals.length > 0
}

/** An approval is pending or a question is open. */
export function isWaitingForInput(state: Pick<ConversationState, 'approvals' | 'interactions'>): boolean {
  return state.approvals.length > 0 || Object.values(state.interactions?.hitl ?? {}).some(isHitlOpen)
}
