/*
 * Keeps the selection of messages to forward and the request that opens the share dialog. Toggles
 * work on the forwardable messages that the conversation has loaded at that moment, and pass
 * through one check of the size limit before the state changes. Opening the dialog copies the
 * chosen ids into a request, which lives apart from the selection.
 */
import { type CollaborationMessage, isRecalled } from '../../../common/collaboration/index.ts'
import { isServiceId, type ShareMode, shareLimits } from '../../../common/sharing/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { type MessagesToForward, Store } from '../../base/index.ts'
import type { ActionFeedback } from './action-feedback.ts'
import type { ConversationStore } from './conversation-store.ts'

interface ForwardState {
  /** In the order of the list. Absent outside selection mode. */
  selection?: readonly string[]
  /** The share dialog is open on it. */
  request?: MessagesToForward
}

export const hasSharingFlag = (capabilities: unknown, flag: 'direct_forward' | 'direct_merged'): boolean =>
  fieldsOf(capabilities)[flag] === true

/**
 * A message whose id doesn't have the service's form is left out too.
 */
export const isForwardable = (message: CollaborationMessage): boolean =>
  !isRecalled(message) &&
  (['direct_message', 'message'] as const).some(prefix => isServiceId(prefix, message.message_id))

/** Which messages of one conversation are to be forwarded. */
export class ForwardStore extends Store<ForwardState> {
  /**
   * The other end of the next range. It moves only with a change that was accepted.
   */
  private anchorId: string | undefined

  constructor(
    private readonly chat: Pick<ConversationStore, 'conversation' | 'state'>,
    private readonly feedback: Pick<ActionFeedback, 'showError'>,
  ) {
    super({})
  }

  startForwardSelection(messageId: string): void {
    this.anchorId = messageId
    this.set({ selection: [messageId] })
  }

  toggleForwardSelection(messageId: string, { range = false } = {}): void {
    const { selection = [] } = this.state
    const candidates = this.candidates()
    const at = candidates.indexOf(messageId)
    if (at < 0) return
    // Without a range, or when the anchor is no longer a candidate, only the message itself is
    // toggled.
    const anchor = range ? candidates.indexOf(this.anchorId ?? '') : -1
    const run = anchor < 0 ? [messageId] : candidates.slice(Math.min(anchor, at), Math.max(anchor, at) + 1)
    // The clicked message decides for its whole run: if it was unselected all are added, else all
    // are removed.
    const adds = !selection.includes(messageId)
    // Filtering the candidates keeps the list's order, whatever the order of clicks, and drops
    // selected messages that have been recalled since.
    if (this.select(candidates.filter(id => (run.includes(id) ? adds : selection.includes(id)))))
      this.anchorId = messageId
  }

  toggleAll(): void {
    const candidates = this.candidates()
    // Clears when all candidates are selected already, and also when there are none.
    this.select(candidates.every(id => this.state.selection?.includes(id)) ? [] : candidates)
  }

  endSelection(): void {
    this.set({ selection: undefined })
  }

  openForwardDialog(messageIds: readonly string[], mode: ShareMode = 'individual'): void {
    this.set({ request: { threadId: this.chat.conversation.id, messageIds: [...messageIds], mode } })
  }

  closeForwardDialog(): void {
    this.set({ request: undefined })
  }

  private candidates(): string[] {
    return this.chat.state.messages.filter(isForwardable).map(message => message.message_id)
  }

  /** Returns whether it fits. */
  private select(selection: string[]): boolean {
    // A selection that is too large is refused whole, not cut, and the old one stays.
    const fits = selection.length <= shareLimits.maxItems
    if (fits) this.set({ selection })
    else this.feedback.showError('一次最多转发 100 条消息。')
    return fits
  }
}
