export interface ReleasePolicy {
  state: 'allowed' | 'warning' | 'blocked' | 'unknown'
  update_required: boolean
  min_supported_version?: string
  target_version?: string
  latest_version?: string
  manifest_channel?: string
  reason?: string
}

export interface NoticeState {
  phase: 'idle' | 'loading' | 'ready' | 'error'
  policy: ReleasePolicy
  items: unknown[]
  fetchedAt?: string
  offline?: boolean
  message?: string
}

export const initialNoticeState: NoticeState = {
  phase: 'idle',
  policy: {
    state: 'allowed',
    update_required: false,
    min_supported_version: '0.0.0',
    target_version: '',
    latest_version: '',
    manifest_channel: 'beta',
    reason: '',
  },
  items: [],
}
