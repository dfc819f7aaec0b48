export type UpdatePhase =
  'idle' | 'checking' | 'no-release' | 'current' | 'downloading' | 'ready' | 'available' | 'error' | 'installing'

export interface UpdateState {
  phase: UpdatePhase
  message: string
  version?: string
  /** Whole percent of the download. */
  progress?: number
  size?: number
  notes?: string
  checkedAt?: string
  channel?: 'stable' | 'latest' | 'internal'
  switching?: boolean
}

export const initialUpdateState: UpdateState = { phase: 'idle', message: '自动检查更新，安装由你决定。' }
