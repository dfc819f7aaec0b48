export type UpdatePhase =
  'idle' | 'checking' | 'no-release' | 'current' | 'downloading' | 'ready' | 'available' | 'error' | 'installing'

/** The channels between which a user may choose. */
export type PublicChannel = 'stable' | 'latest'
export type UpdateChannel = PublicChannel | 'internal'

export interface UpdateState {
  phase: UpdatePhase
  message: string
  version?: string
  /** Whole percent of the download. */
  progress?: number
  size?: number
  notes?: string
  checkedAt?: string
  channel?: UpdateChannel
  /** The user has chosen another channel, and no version of it runs yet. */
  switching?: boolean
}

export const initialUpdateState: UpdateState = { phase: 'idle', message: '自动检查更新，安装由你决定。' }

/** A newer version is known, whether or not it has arrived. */
export function hasFoundUpdate({ phase }: UpdateState): boolean {
  return phase === 'available' || phase === 'downloading' || phase === 'ready'
}

export function isUpdaterBusy({ phase }: UpdateState): boolean {
  return phase === 'checking' || phase === 'downloading' || phase === 'installing'
}
