import { areDistinct } from './selection.ts'
import { recipientKey, type ShareDraft, type ShareRecipient } from './share-draft.ts'

export type ShareJobStatus = 'pending' | 'running' | 'paused' | 'completed' | 'cancelled'

/** `unknown`: a request may have reached the service, and its answer didn't come back. */
export type ShareTargetStatus = 'pending' | 'unknown' | 'confirmed' | 'failed' | 'cancelled'

export interface ShareTargetSummary extends ShareRecipient {
  status: ShareTargetStatus
  messageIds: string[]
  confirmedAt?: string
  error?: string
}

export interface ShareJobSummary {
  id: string
  title: string
  createdAt: string
  expiresAt: string | null
  status: ShareJobStatus
  targets: ShareTargetSummary[]
}

/** Nothing is left of it to do or to cancel. */
export const isSettled = ({ status }: { status: string }): boolean => status === 'completed' || status === 'cancelled'

export interface ShareReceipt {
  draftId: string
  accountRevision: string
  targets: (ShareRecipient & { status: 'confirmed' | 'failed' | 'unknown'; messageIds: string[] })[]
}

/** The saving of a received share into the receiver's drive, one item a step. */
export interface ShareCopyTask {
  id: string
  deliveryId: string
  nestedPath?: string
  title: string
  createdAt: string
  status: 'pending' | 'paused' | 'completed' | 'cancelled'
  next: number
  /** 0 until the service has answered. */
  total: number
  copyId?: string
  folderId?: string | number
  error?: string
}

/** A merged share is one card, which holds the note. Otherwise the note is a message of its own. */
export function expectedMessageCount({ delivery, mode, selection, note }: ShareDraft): number {
  const noteMessages = note.trim() ? 1 : 0
  if (delivery === 'attachment') return 1 + noteMessages
  return mode === 'individual' ? selection.length + noteMessages : 1
}

export function isShareReceiptConfirmed(draft: ShareDraft, receipt: ShareReceipt | null | undefined): boolean {
  if (receipt?.draftId !== draft.id || receipt.accountRevision !== draft.accountRevision) return false
  const waiting = new Set(draft.recipients.map(recipientKey))
  if (!Array.isArray(receipt.targets) || receipt.targets.length !== waiting.size) return false
  const expected = expectedMessageCount(draft)
  return receipt.targets.every(
    target =>
      target?.status === 'confirmed' &&
      waiting.delete(recipientKey(target)) &&
      areMessageIds(target.messageIds, expected),
  )
}

const areMessageIds = (ids: unknown, count: number) =>
  Array.isArray(ids) && ids.length === count && ids.every(id => typeof id === 'string' && id.trim()) && areDistinct(ids)
