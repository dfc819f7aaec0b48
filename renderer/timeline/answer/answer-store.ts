/*
 * Keeps the state of one answer's feedback and carries out the user's actions on it through the
 * desktop. Each action first fetches a source, whose key the requests for the state and the
 * reaction need. Actions run inside `attempt`, which holds off a second press and turns a failure
 * into a notice. An unconfirmed reaction outlives its action, and a change of account ends the use
 * of the store for good.
 */
import { hasCode } from '../../../common/errors/index.ts'
import type {
  AnswerFeedbackState,
  AnswerReaction,
  AnswerSelection,
  AnswerSource,
} from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { askDesktopOrThrow, onWindowEvent, Store } from '../../base/index.ts'

export interface AnswerIdentity extends AnswerSelection {
  sessionId: string
  cloudComputerId?: string
  /** The account's. */
  revision: number
}

interface ReactionOperation {
  operationId: string
  state: AnswerReaction
  expectedRevision: number
}

interface AnswerState {
  /** As the service last told it. */
  known?: AnswerFeedbackState
  /** The feedback dialog is open on it. */
  reported?: AnswerSource
  busy: boolean
  fetchingRequestId: boolean
  notice: string
}

/** What the service knows of one answer, and what the user tells it. */
export class AnswerStore extends Store<AnswerState> {
  /** Sent and not confirmed. The next press repeats it, so that a retry never records the opposite. */
  private pendingReaction: ReactionOperation | undefined
  /**
   * Never reset: the identity belongs to the old account's revision.
   */
  private accountChanged = false

  constructor(private readonly answer: AnswerIdentity) {
    super({ busy: false, fetchingRequestId: false, notice: '' })
  }

  protected override onStart(): void {
    this.endWithView(
      onWindowEvent('vrd:account-changed', () => {
        this.accountChanged = true
        this.closeFeedback()
      }),
    )
  }

  async lookUpQuietly(): Promise<void> {
    // Nobody asked for it, and every action looks again.
    await this.lookupAnew().catch(() => {})
  }

  toggleDislike(): Promise<void> {
    return this.attempt('busy', '评价暂未确认，请重试。', async () => {
      const { source, known } = await this.lookupAnew()
      if (!known) throw new Error('评价状态暂不可读取。')
      // A pending operation wins over the state just read. After a lost confirmation that state
      // may already be `dislike`, and a new operation would take it back.
      this.pendingReaction ??= {
        operationId: newId(),
        state: known.state === 'dislike' ? 'none' : 'dislike',
        expectedRevision: known.revision,
      }
      // Held here because `sendReaction` clears the field once the reaction is confirmed.
      const reaction = this.pendingReaction
      await this.sendReaction(source, reaction)
      await this.lookupState(source)
      if (reaction.state === 'dislike' && !this.accountChanged) this.set({ reported: source })
    })
  }

  openFeedback(): Promise<void> {
    return this.attempt('busy', '这条回答暂不可操作。', async () => this.set({ reported: await this.lookupSource() }))
  }

  closeFeedback(ticketNo?: string): void {
    // Without a ticket number the notice isn't touched, so merely closing the dialog keeps what
    // was said before.
    this.set({ reported: undefined, ...(ticketNo && { notice: `反馈已提交：${ticketNo}` }) })
  }

  copyRequestId(): Promise<void> {
    return this.attempt('fetchingRequestId', '暂时无法获取请求 ID，请重试。', async () => {
      // An id that is already known spares both requests.
      const requestId = this.state.known?.request_id || (await this.lookupAnew()).known?.request_id
      if (!requestId) throw new Error('这条历史回答暂无可关联的请求 ID。')
      await askDesktopOrThrow(() => window.desktop.copyText(requestId))
      this.set({ notice: '请求 ID 已复制' })
    })
  }

  private async attempt(guard: 'busy' | 'fetchingRequestId', fallback: string, work: () => Promise<void>) {
    // Each guard stops only its own kind, so the id can be fetched while a reaction is being sent.
    if (this.state[guard]) return
    this.set({ [guard]: true, notice: '' })
    // The failure is caught here, so the guard is released below in either case.
    await work().catch(failure => this.set({ notice: failureText(failure, fallback) }))
    this.set({ [guard]: false })
  }

  private async sendReaction({ key: sourceKey }: AnswerSource, reaction: ReactionOperation): Promise<void> {
    const { revision } = this.answer
    try {
      await askDesktopOrThrow(() =>
        window.desktop.answerFeedback({ kind: 'reaction', sourceKey, revision, ...reaction }),
      )
      this.pendingReaction = undefined
    } catch (failure) {
      // After other failures the service may have recorded the reaction, so it stays pending with
      // its id. A conflict drops it, and the next press builds one from the current revision.
      if (hasCode(failure, 'REACTION_REVISION_CONFLICT')) this.pendingReaction = undefined
      throw failure
    }
  }

  /** The main process keeps only so many sources, so none is held for later. */
  private async lookupAnew() {
    const source = await this.lookupSource()
    return { source, known: await this.lookupState(source) }
  }

  private async lookupSource(): Promise<AnswerSource> {
    const { source } = await askDesktopOrThrow(() => window.desktop.answerFeedback({ kind: 'source', ...this.answer }))
    if (!source) throw new Error('这条回答暂不可操作。')
    // Checked after the wait, during which the view may have closed or the account changed.
    if (this.ended || this.accountChanged) throw new Error('页面已关闭。')
    return source
  }

  private async lookupState({ key: sourceKey }: AnswerSource): Promise<AnswerFeedbackState | undefined> {
    const { revision } = this.answer
    const { state } = await askDesktopOrThrow(() =>
      window.desktop.answerFeedback({ kind: 'state', sourceKey, revision }),
    )
    // A late answer for the old account is returned but not shown.
    if (!this.accountChanged) this.set({ known: state })
    return state
  }
}
