import type { BrowserLease } from '../../../../common/workbench/index.ts'

export type PauseReason = 'user_pause' | 'recovery' | 'auth_required' | 'agent_handoff'
export type ResumeSource = 'user_button' | 'agent_autonomous'

/** Who holds a task's browser, and how far a hand-over has come. */
export interface BrowserControlLease extends BrowserLease {
  taskId: string
  /** Rises with every change of holder, tab or execution. Requests repeat it. */
  epoch: number
  /** Rises with every change of who may act. */
  authorityEpoch: number
  reason?: PauseReason
  detail?: string
  /** The agent may not resume by itself. */
  userHold?: boolean
  resumePhase?: 'waiting_dispatch' | 'observing' | 'notifying'
  resumeAttemptId?: string
  resumeSource?: ResumeSource
  approvalPending?: boolean
  /** The operation and the error whose notice the user has dismissed, as JSON. */
  noticeDismissed?: string
  updatedAt: number
}

/** The user has said in the chat that the agent may go on. */
export interface ResumeIntent {
  operationId: string
  messageId: string
  expires: number
}

/** The agent has the browser, or is in the middle of giving or getting it. */
export function isDriven(lease: BrowserLease | undefined): boolean {
  return lease?.phase === 'agent' || lease?.phase === 'pausing' || lease?.phase === 'resuming'
}

export function executionOf({ executionTaskId, taskId }: BrowserControlLease): string {
  return executionTaskId ?? taskId
}

export function codeOr(fallback: string, message: string): string {
  return /^[A-Z_]{1,80}$/.test(message) ? message : fallback
}

export const staleControl = () => new Error('STALE_CONTROL')
