/** A model request whose end the gateway hasn't confirmed: named by its `id` once known, before that by its key. */
export interface GatewayCancelTarget {
  id?: string
  idempotencyKey?: string
  sequence: number
}

export type RecoveryPhase = 'waiting' | 'checking' | 'recovered' | 'failed' | 'cancelled'

/** The running or the last recovery of an interrupted turn. Times are milliseconds since the epoch. */
export interface RecoveryRecord {
  id: string
  /** Goes with every attempt and stop, so that the runtime can refuse those of an earlier recovery. */
  generation: number
  threadId: string
  turnId: string | null
  /** The user asked for it. */
  manual: boolean
  phase: RecoveryPhase
  /** How many were made. */
  attempt: number
  startedAt: number
  deadline: number
  /** Of the next attempt, while waiting. */
  nextAt?: number
  confirmedAt?: number
  /** The last failure, for the user. */
  reason?: string
  /** After a failure or a cancellation: the runtime is known to have stopped. */
  stopConfirmed?: boolean
  /** The gateway has yet to confirm that `modelRequests` are cancelled. */
  cancelPending?: boolean
  modelRequests?: GatewayCancelTarget[]
  /** An attempt may resume the turn and send again what wasn't accepted. */
  resumeExecution?: boolean
  /** The queue's pause to restore on success. */
  queuePause?: string | null
}

export function isRecovering(recovery: Pick<RecoveryRecord, 'phase'> | undefined): boolean {
  return recovery?.phase === 'waiting' || recovery?.phase === 'checking'
}
