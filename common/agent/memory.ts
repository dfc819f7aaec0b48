export interface MemoryResetRequest {
  operation: 'reset'
  accountRevision: number
  /** However often an id is sent, the memory is cleared once. */
  clientActionId: string
}

/** The state of the agent's long-term memory. */
export interface MemorySnapshot {
  accountRevision: number
  /** The account's model service offers it. */
  available: boolean
  /** The user's setting. */
  enabled: boolean
  ready: boolean
  /** The runtime is still switching or clearing it. */
  pending: boolean
}
