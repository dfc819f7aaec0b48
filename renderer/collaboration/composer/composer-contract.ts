import type { Ref } from 'react'
import type { ReplyDraft } from '../history/quotes.ts'
import type { UnitSender } from './sending/send-unit.ts'

export interface CollaborationComposerProps {
  ref?: Ref<CollaborationComposerHandle>
  /** Without it no draft is kept. Another key makes a new composer. */
  draftKey?: string
  /** Read when `draftKey` holds nothing, and never written. */
  legacyDraftKey?: string
  disabled?: boolean
  placeholder: string
  allowOrdinaryFiles?: boolean
  /** The group whose members can be mentioned. */
  mentionGroupId?: string
  /** Whether the conversation has seen the recall of this message. */
  wasRecalled?: (messageId: string) => boolean
  /** A batch keeps the sender that it began with. The message of a failure is shown in the batch bar. */
  onSendUnit: UnitSender
  onBatchComplete?: () => unknown
  onError: (message: string) => void
}

export interface CollaborationComposerHandle {
  hasDraft(): boolean
  /** Like the two below, it rejects when the draft can't be written, which `onError` has shown by then. */
  discardDraft(): Promise<void>
  saveDraft(): Promise<void>
  /** Lets a running batch finish its current unit and no more. */
  pauseAndSave(): Promise<void>
  focus(): void
  setReply(reply?: ReplyDraft | null): void
  /** Appends the text of a recalled message, and returns whether it was taken. */
  restoreText(text: string): boolean
}
