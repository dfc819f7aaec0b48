/** Where an optional component stands, from missing to ready. */
export interface ComponentStatus {
  phase: 'missing' | 'checking' | 'downloading' | 'installing' | 'ready' | 'error'
  message: string
  /** The size of the whole download. */
  bytes?: number
  downloaded?: number
}

export type ComponentAction = 'status' | 'install' | 'retry' | 'verify' | 'remove'
