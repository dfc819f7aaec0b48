export type ComponentPhase =
  | 'missing'
  | 'absent'
  | 'unavailable'
  | 'checking'
  | 'downloading'
  | 'downloaded'
  | 'installing'
  | 'ready'
  | 'cancelled'
  | 'error'

/** Where an optional component stands. */
export interface ComponentStatus {
  phase: ComponentPhase
  message: string
  version?: string
  /** The size of the whole download. */
  bytes?: number
  installedBytes?: number
  /** Of Blender's installer. */
  format?: string
  /** The bytes that the present attempt has received. */
  downloaded?: number
  /** How many conversions hold the Office component. */
  active?: number
  /** Of the science environment, from 0 to 100. */
  progress?: number
  activeSessions?: number
}

export type ComponentAction = 'status' | 'install' | 'retry' | 'verify' | 'remove'
export type BlenderAction = ComponentAction | 'open' | 'reveal'
export type ScienceAction = 'status' | 'install' | 'repair' | 'cancel' | 'cleanup' | 'import'

export function isBusyPhase(status: ComponentStatus | undefined): boolean {
  return status?.phase === 'checking' || status?.phase === 'downloading' || status?.phase === 'installing'
}
