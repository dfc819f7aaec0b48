/*
 * Holds a message's comments along with the draft of the next one. Pages from the start, from
 * `loadEarlier` and from the reread after a send are all merged into the same sorted list, so none
 * replaces another. `load` records its own failures instead of throwing, which lets its callers
 * clear their busy flags afterwards. A send posts first, then settles the draft, then reads the
 * list again.
 */
import type { ResearchComment } from '../../../../common/collaboration/index.ts'
import { Store } from '../../../base/index.ts'
import { compareText, mergeByKey } from '../../inbox/list-rules.ts'
import { CollaborationApi } from '../../service/collaboration-api.ts'
import { OperationKeys } from '../../service/operation-keys.ts'
import { nextCursor } from '../../service/requests.ts'

interface CommentDraft {
  text: string
  mentions: string[]
  replyTo?: ResearchComment
}

interface CommentState extends CommentDraft {
  comments: ResearchComment[]
  /** Of the earlier comments. */
  cursor?: string
  loading: boolean
  loadingEarlier: boolean
  sending: boolean
  failure?: { cause: unknown; fallback: 'group.commentsFailed' | 'group.commentSendFailed' }
}

function mergeComments(known: ResearchComment[], more: ResearchComment[]): ResearchComment[] {
  // The id decides between comments created at the same time, which keeps their order stable from
  // one merge to the next.
  return mergeByKey(known, more, comment => comment.comment_id).sort(
    (a, b) => compareText(a.created_at, b.created_at) || compareText(a.comment_id, b.comment_id),
  )
}

/** The discussion of one group message, and the comment being written. */
export class CommentStore extends Store<CommentState> {
  private readonly keys = new OperationKeys('research-comment')
  /**
   * Turns true once a page behind a cursor has been merged, and stays so.
   */
  private hasEarlierPages = false

  constructor(private readonly messageId: string) {
    super({ comments: [], loading: true, loadingEarlier: false, sending: false, text: '', mentions: [] })
  }

  protected override onStart(): void {
    void this.load().then(() => this.set({ loading: false }))
  }

  edit(change: Partial<CommentDraft>): void {
    this.set(change)
  }

  async loadEarlier(): Promise<void> {
    const { cursor, loadingEarlier } = this.state
    if (!cursor || loadingEarlier) return
    this.set({ loadingEarlier: true })
    await this.load(cursor)
    this.set({ loadingEarlier: false })
  }

  async send(): Promise<void> {
    const { text, mentions, replyTo, sending } = this.state
    const body = text.trim()
    if (!body || sending) return
    this.set({ sending: true })
    const options = { replyTo: replyTo?.comment_id, mentionedPrincipalIds: mentions }
    try {
      // The key is tied to the body and options. After a failure, sending the same content again
      // uses the same key, and changed content gets another.
      const comment = await this.keys.send([body, options], key =>
        CollaborationApi.postResearchComment(this.messageId, body, { ...options, key }),
      )
      // Before the list is read again: if that fails, the comment is posted all the same.
      this.acceptSent(comment, { text, mentions, replyTo })
      await this.load()
    } catch (cause) {
      // Reached when posting fails, not when the reread does. The draft is untouched, so the user
      // can send it again.
      this.set({ failure: { cause, fallback: 'group.commentSendFailed' } })
    }
    this.set({ sending: false })
  }

  /** What the user has changed meanwhile belongs to the next comment. */
  private acceptSent(comment: ResearchComment, sent: CommentDraft): void {
    const { comments, text, mentions, replyTo } = this.state
    this.set({
      comments: mergeComments(comments, [comment]),
      text: text === sent.text ? '' : text,
      mentions: String(mentions) === String(sent.mentions) ? [] : mentions,
      replyTo: replyTo?.comment_id === sent.replyTo?.comment_id ? undefined : replyTo,
    })
  }

  private async load(cursor?: string): Promise<void> {
    try {
      const page = await CollaborationApi.researchMessageComments(this.messageId, { cursor })
      // The list is taken from the state after the wait, so comments that arrived during the
      // request are kept.
      this.set({ comments: mergeComments(this.state.comments, page.items), failure: undefined })
      // The first page's cursor points just behind that page. Once earlier pages are loaded,
      // taking it would send `loadEarlier` back over them.
      if (cursor || !this.hasEarlierPages) this.set({ cursor: nextCursor(page) })
      this.hasEarlierPages ||= cursor !== undefined
    } catch (cause) {
      this.set({ failure: { cause, fallback: 'group.commentsFailed' } })
    }
  }
}
