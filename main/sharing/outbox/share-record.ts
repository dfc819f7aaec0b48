import { DesktopError } from '../../../common/errors/index.ts'
import type { ShareDraft, ShareJobSummary, ShareResult, ShareTargetSummary } from '../../../common/sharing/index.ts'
import type { StoredPayload } from './payloads.ts'

export interface ShareTarget extends ShareTargetSummary {
  /** Of every request for this recipient. */
  key: string
  deliveryId?: string
  /** A request to publish may have reached the service. */
  publishAttempted?: boolean
  batchId?: string
}

/** A share that is frozen. Its draft and its payload never change, but a settled one has given back its staged files. */
export interface ShareOutboxRecord extends ShareJobSummary {
  version: 1
  draft: ShareDraft
  payload: StoredPayload
  targets: ShareTarget[]
  allowForward: boolean
  allowSaveCopy: boolean
  /** When absent, the payload's kind decides. */
  allowDownload?: boolean
  snapshotId?: string
  /** A snapshot that is made in steps is complete. */
  filesReady?: boolean
}

export const shareNotFound = () => new DesktopError('SHARE_NOT_FOUND', '分享记录不存在。')

export const isDelivered = ({ targets }: ShareJobSummary) => targets.every(({ status }) => status === 'confirmed')

export const hasExpired = ({ expiresAt }: ShareJobSummary, now: number) =>
  expiresAt !== null && Date.parse(expiresAt) <= now

export function cancelOpenTargets({ targets }: ShareJobSummary): void {
  for (const target of targets.filter(({ status }) => status !== 'confirmed')) {
    target.status = 'cancelled'
    delete target.error
  }
}

/** A copy, which shares nothing with the record. */
export function summaryOf({ id, title, createdAt, expiresAt, status, targets }: ShareJobSummary): ShareJobSummary {
  return { id, title, createdAt, expiresAt, status, targets: targets.map(targetSummaryOf) }
}

function targetSummaryOf({ id, kind, status, messageIds, confirmedAt, error }: ShareTargetSummary): ShareTargetSummary {
  return { id, kind, status, messageIds: [...messageIds], ...(confirmedAt && { confirmedAt }), ...(error && { error }) }
}

export function resultOf(record: ShareJobSummary, revision: number): ShareResult {
  const targets = record.targets.map(({ id, kind, status, messageIds }) => ({
    id,
    kind,
    status: status === 'confirmed' || status === 'failed' ? status : ('unknown' as const),
    messageIds: [...messageIds],
  }))
  return { job: summaryOf(record), receipt: { draftId: record.id, accountRevision: String(revision), targets } }
}
