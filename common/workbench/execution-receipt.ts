export type OutcomeKind = 'completed' | 'failed' | 'interrupted' | 'cancelled'

/** `stale`: it may be out of date. `uncertain`: a stop was asked for, and its outcome isn't known. */
export type Freshness = 'confirmed' | 'stale' | 'uncertain'

// Times in these records are milliseconds since the epoch.

export interface TurnOutcome {
  kind: OutcomeKind
  turnId?: string
  endedAt?: number
}

/** The user's last request to stop. */
export interface CancelRequest {
  id: string
  turnId?: string
  requestId?: string
  requestedAt: number
  status: 'pending' | 'confirmed' | 'uncertain'
}

/** What was last known of a session's execution. It is stored, so it outlasts the connection. */
export interface ExecutionReceipt {
  freshness: Freshness
  /** Raised by every change. */
  version: number
  phase?: 'starting' | 'running' | 'idle' | 'unknown' | OutcomeKind
  turnId?: string
  /** The desktop's own id of the execution, known before the turn's. */
  requestId?: string
  /** The history is known to hold no turn. */
  empty?: boolean
  lastOutcome?: TurnOutcome
  cancelRequest?: CancelRequest
}

/** The outcome of a session's last turn, and whether the user has seen it. */
export interface AttentionRecord {
  id: string
  kind: 'completed' | 'failed' | 'interrupted'
  read: boolean
}
