/*
 * Runs one attempt at a time to reach the feedback contact, and keeps the notice that the user
 * sees meanwhile. An attempt saves the draft, reads the bootstrap, resolves the contact, opens a
 * thread if none came with it, and only then reports the result. Success and failure both settle
 * the request through the same cancellation, whereas abandoning an attempt doesn't settle it.
 */
import type {
  CollaborationBootstrap,
  CollaborationFriend,
  DirectConversation,
} from '../../../common/collaboration/index.ts'
import { hasCode } from '../../../common/errors/index.ts'
import { LatestRun, Store, signedInRevision } from '../../base/index.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { failedActionText } from '../service/failures.ts'
import { checkDirectConversationIdentity, isConversationWith } from './conversation-identity.ts'
import { FeedbackContactError, feedbackFallbackText, resolveFeedbackContact } from './feedback-contact.ts'

const noticeAfterMs = 250

export interface OpenedFeedback {
  bootstrap: CollaborationBootstrap
  /** Absent for a user who is the support contact. */
  contact?: { friend: CollaborationFriend; conversation: DirectConversation }
}

interface FeedbackDependencies {
  revision: number
  saveDraft: () => Promise<void>
  onOpened: (opened: OpenedFeedback) => void
  /** The request has been dealt with, one way or another. */
  onSettled: () => void
}

interface FeedbackState {
  notice?: { text: string; isFailure?: boolean; retryOperationId?: string }
}

/** Opens the conversation with the support contact. A retry of the same operation makes no second one. */
export class FeedbackStore extends Store<FeedbackState> {
  private readonly attempts = new LatestRun(this.signal)
  private cancelNotice: (() => void) | undefined

  constructor(private readonly dependencies: FeedbackDependencies) {
    super({})
  }

  async openFeedbackConversation(operationId: string): Promise<void> {
    // Stops an earlier attempt and its pending notice before this one starts its own timer.
    this.abandon()
    // An attempt that ends within 250 ms never shows this text: one done after 100 ms has
    // cancelled the timer by then.
    this.cancelNotice = this.timers.after(noticeAfterMs, () => this.set({ notice: { text: '正在打开反馈会话…' } }))
    try {
      await this.attempts.run(
        signal => this.resolve(operationId, signal),
        opened => {
          this.dependencies.onOpened(opened)
          // Also stops the timer, which could otherwise announce an opening that is already over.
          this.cancelFeedback()
        },
      )
    } catch (error) {
      this.cancelFeedback()
      // Must follow the cancellation, which clears every notice, this one included. A changed
      // session leaves no notice.
      if (!hasCode(error, 'SESSION_CHANGED')) this.set({ notice: failureNotice(error, operationId) })
    }
  }

  /** Unlike a cancellation it leaves the request, which is taken up again when the page comes back. */
  abandon(): void {
    this.attempts.abort()
    this.cancelNotice?.()
    // A failure stays visible, with its retry, while a progress text goes.
    if (!this.state.notice?.isFailure) this.set({ notice: undefined })
  }

  cancelFeedback(): void {
    this.abandon()
    this.set({ notice: undefined })
    this.dependencies.onSettled()
  }

  private async resolve(operationId: string, signal: AbortSignal): Promise<OpenedFeedback> {
    const { revision, saveDraft } = this.dependencies
    // Removes a failure left by the previous attempt, which `abandon` keeps.
    this.set({ notice: undefined })
    // Comes before any request, so a draft that can't be saved stops the opening.
    await saveDraft()
    const bootstrap = await CollaborationApi.bootstrap({ signal, revision })
    const found = resolveFeedbackContact(bootstrap)
    if (!found) return { bootstrap }
    const { friend } = found
    // Depends on the operation alone: a retry of operation `a1` sends `feedback-thread-a1` again.
    const key = `feedback-thread-${operationId}`
    const opened =
      found.conversation ??
      (await CollaborationApi.openDirectConversation(friend.friendship_id, { key, revision, signal }))
    // Tested here as well as in the merge below, so that a mismatch is a feedback error with its
    // own text and no retry.
    if (!isConversationWith(opened, friend)) throw new FeedbackContactError('FEEDBACK_INVALID_RESPONSE', false)
    // Awaited after the last request, so that a rejection keeps the result from reaching
    // `onOpened`.
    await signedInRevision(revision)
    // The listed copy of the same thread fills in what the opened one lacks.
    const known = bootstrap.conversations?.find(({ thread_id }) => thread_id === opened.thread_id)
    return { bootstrap, contact: { friend, conversation: checkDirectConversationIdentity(opened, friend, known) } }
  }
}

function failureNotice(error: unknown, operationId: string): FeedbackState['notice'] {
  // A feedback error decides on its own retry. Other failures may be retried unless the login or
  // session is the cause, where repeating the operation wouldn't help.
  const [text, isRetryable] =
    error instanceof FeedbackContactError
      ? [error.message, error.retryable]
      : [failedActionText(error, feedbackFallbackText), !hasCode(error, 'LOGIN_REQUIRED', 'SESSION_INVALID')]
  return { text, isFailure: true, retryOperationId: isRetryable ? operationId : undefined }
}
