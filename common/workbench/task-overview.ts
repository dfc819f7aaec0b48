import type { BrowserTaskStatusEntry } from './browser-task.ts'
import type { SessionStatusInfo } from './session-status.ts'

export type AttentionKind = 'waiting' | 'completed' | 'failed' | 'interrupted'

/** Something in a session that the user hasn't seen. */
export interface AttentionItem {
  id: string
  kind: AttentionKind
}

/** How many tasks have an attention item of each kind. */
export type AttentionCounts = Record<AttentionKind | 'total', number>

export interface TaskStatusEntry {
  /** The session id. */
  taskId: string
  title: string
  projectId: string | null
  projectName: string
  /** Unix seconds. */
  updatedAt?: number
  status: AttentionKind | 'running'
  /** Absent for a task that only the browser knows of. */
  statusInfo?: SessionStatusInfo
  unread: boolean
  attention?: AttentionItem
  /** Why it waits, in words for the user. */
  reasons: string[]
  /** Name what it waits for or reports, so that the user is notified of each matter once. */
  matterIds: string[]
  browserTasks: BrowserTaskStatusEntry[]
}

/** The sessions of all projects that need the user or have something to report. */
export interface TaskOverview {
  /** Renewed when the account changes. The window repeats it in its control requests. */
  identity: string
  /** Waiting ones first, then failed, running, interrupted and completed ones. */
  tasks: TaskStatusEntry[]
  browsers: BrowserTaskStatusEntry[]
  attention: AttentionCounts
}

export function emptyTaskOverview(): TaskOverview {
  const attention = { total: 0, waiting: 0, failed: 0, completed: 0, interrupted: 0 }
  return { identity: '', tasks: [], browsers: [], attention }
}

/** A tab of the browser, as it was when the user saw it. */
export type BrowserControlTarget = Pick<
  BrowserTaskStatusEntry,
  'taskId' | 'executionTaskId' | 'tabId' | 'ownerEpoch' | 'epoch' | 'operationId'
>

export type BrowserTaskControlRequest =
  | { kind: 'state' }
  | { kind: 'openTask'; identity: string; taskId: string; view: 'web' | 'chat' }
  | ({ kind: 'open'; identity: string } & BrowserControlTarget)
  | { kind: 'viewing'; identity: string; taskId: string | null }
