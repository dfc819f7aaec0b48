/**
 * Describes what is known about release rules and announcements, and the state that carries both
 * together with the progress of loading them. The constant lists are the source of the matching
 * union types, so a value added to a list is at once allowed in the type. Announcements and their
 * receipts are tied together by id and revision.
 */
export interface ReleasePolicy {
  state: 'allowed' | 'warning' | 'blocked' | 'unknown'
  update_required: boolean
  min_supported_version?: string
  target_version?: string
  latest_version?: string
  manifest_channel?: string
  reason?: string
  expires_at?: string | null
  policy_revision?: number
  payload_hash?: string
}

export const presentations = ['modal_once', 'banner', 'inbox_only', 'blocking_update'] as const

export interface Announcement {
  id: number
  /** A new revision is a new announcement to the user. */
  revision: number
  presentation: (typeof presentations)[number]
  kind: string
  locale: string
  title: string
  summary: string
  content_markdown: string
  cta: { kind?: 'deep_link' | 'url'; label?: string; value?: string }
  published_at: string | null
  expire_at: string | null
  receipt_state: string
}

export const receiptEventTypes = [
  'seen',
  'dismissed',
  'acknowledged',
  'cta_clicked',
  'snoozed',
  'blocked',
  'update_started',
  'update_ready',
  'update_failed',
  'unblocked',
] as const

export interface AnnouncementReceipt {
  announcementId: number
  revision: number
  eventType: (typeof receiptEventTypes)[number]
  metadata?: object
}

export interface NoticeState {
  phase: 'idle' | 'loading' | 'ready' | 'error'
  policy: ReleasePolicy
  items: Announcement[]
  fetchedAt?: string
  /** What is shown comes from the cache, or the announcements couldn't be fetched. */
  offline?: boolean
  message?: string
}

/**
 * Stands in until another policy is set, and neither demands an update nor blocks.
 */
export const defaultReleasePolicy: ReleasePolicy = {
  state: 'allowed',
  update_required: false,
  min_supported_version: '0.0.0',
  target_version: '',
  latest_version: '',
  manifest_channel: 'beta',
  reason: '',
}

/**
 * Holds defaultReleasePolicy itself and not a copy, so a change made in place would show in both.
 * Replace the state instead.
 */
export const initialNoticeState: NoticeState = { phase: 'idle', policy: defaultReleasePolicy, items: [] }

/**
 * Id 12 in revision 3 gives '12:3'. The colon keeps id 1 with revision 23 apart from id 12 with
 * revision 3.
 */
export function announcementKey({ id, revision }: Pick<Announcement, 'id' | 'revision'>): string {
  return `${id}:${revision}`
}
