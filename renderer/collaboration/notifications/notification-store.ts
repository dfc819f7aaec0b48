/*
 * Holds the two lists of the notifications page and keeps them current by polling their first
 * pages. Polls, further pages and answers all write the same state; `take` merges pages into it,
 * and `hasFurtherPages` decides how. A failed list keeps its former items while the other still
 * moves on. `busy` lets one answer or one further page run at a time, but doesn't hold up the
 * polls.
 */
import type { CollaborationNotification, FriendRequest, ListPage } from '../../../common/collaboration/index.ts'
import { keepUnchanged, Store } from '../../base/index.ts'
import { mergeByKey } from '../inbox/list-rules.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { collaborationErrorText, failedActionText } from '../service/failures.ts'
import { nextCursor } from '../service/requests.ts'
import { startCollaborationPoller } from '../sync/poller.ts'
import { requestKey } from './notification-events.ts'

const pollEveryMs = 10_000

interface LoadedList<Item> {
  items: Item[]
  /**
   * Absent when there is nothing further to load.
   */
  cursor?: string
}

interface NotificationState {
  requests: LoadedList<FriendRequest>
  notices: LoadedList<CollaborationNotification>
  errors: string[]
  /** Why the last answer to a request failed. It isn't among `errors`, which every poll replaces. */
  answerError: string
  /** The first load hasn't ended. */
  loading: boolean
  /** A request is being answered, or a further page is loading. */
  busy: boolean
  /** Counts the wishes for a fresh poller. */
  restarts: number
}

type Outcome<Item> = PromiseSettledResult<ListPage<Item> | undefined>

const noticeKey = (notice: CollaborationNotification) => notice.notification_id

const errorsOf = (outcome: PromiseSettledResult<unknown>, fallback: string, textOf = collaborationErrorText) =>
  outcome.status === 'rejected' ? [textOf(outcome.reason, fallback)] : []

/** Incoming friend requests and system notices. Each of the two loads, and fails, by itself. */
export class NotificationStore extends Store<NotificationState> {
  /**
   * Set by the first `loadMore` and never taken back. From then on a poll adds to the lists
   * instead of replacing them, and leaves the cursors alone.
   */
  private hasFurtherPages = false

  constructor(requests: FriendRequest[]) {
    super({
      requests: { items: requests },
      notices: { items: [] },
      errors: [],
      answerError: '',
      loading: true,
      busy: false,
      restarts: 0,
    })
  }

  /** Polls until the returned function is called. */
  watch(withNotices: boolean): () => void {
    return startCollaborationPoller(signal => this.poll(withNotices, signal), pollEveryMs)
  }

  /**
   * Starts nothing by itself: the page watches `restarts` and swaps its poller when the count
   * rises.
   */
  restart(): void {
    this.set({ restarts: this.state.restarts + 1, answerError: '' })
  }

  async answer(requestId: string, action: 'accept' | 'reject', onAnswered: () => Promise<unknown>): Promise<void> {
    if (this.state.busy) return
    this.set({ busy: true })
    try {
      await CollaborationApi.answerFriendRequest(requestId, action)
      // Read after the wait, since a poll may have replaced the list in the meantime.
      const { requests } = this.state
      const status = action === 'accept' ? 'accepted' : 'rejected'
      const items = requests.items.map(request =>
        requestKey(request) === requestId ? { ...request, status } : request,
      )
      // Shows the outcome at once, so the buttons are gone before the bootstrap and the next poll
      // confirm it.
      this.set({ requests: { ...requests, items } })
      await onAnswered()
      this.restart()
    } catch (failure) {
      // The older load errors make way for this one; the next poll puts back those that still
      // hold.
      this.set({ errors: [], answerError: failedActionText(failure, '申请处理失败') })
    }
    this.set({ busy: false })
  }

  async loadMore(): Promise<void> {
    if (this.state.busy) return
    this.set({ busy: true })
    // Set before the requests leave, so that a poll ending during the wait already keeps the list
    // and its cursor.
    this.hasFurtherPages = true
    const requestCursor = this.state.requests.cursor
    const noticeCursor = this.state.notices.cursor
    // A list without a cursor puts `undefined` here. It settles as fulfilled without a page, and
    // `take` leaves that list as it is.
    const [requests, notices] = await Promise.allSettled([
      requestCursor ? CollaborationApi.friendRequests({ direction: 'incoming', cursor: requestCursor }) : undefined,
      noticeCursor ? CollaborationApi.notifications({ cursor: noticeCursor }) : undefined,
    ])
    this.take(requests, notices, { movesCursor: true })
    const errors = [requests, notices].flatMap(outcome => errorsOf(outcome, '加载更多失败', failedActionText))
    this.set({ busy: false, errors })
  }

  private async poll(withNotices: boolean, signal: AbortSignal): Promise<void> {
    const [requests, notices] = await Promise.allSettled([
      CollaborationApi.friendRequests({ direction: 'incoming' }, signal),
      withNotices ? CollaborationApi.notifications({}, signal) : undefined,
    ])
    // A poller that was stopped must not write over what its successor has loaded.
    if (signal.aborted) return
    // A poll reads the first page, whose cursor leads to the second. Say that page gave 'c' and
    // the page behind 'c' was the last: taking 'c' again would offer the user a page that is
    // already in the list.
    this.take(requests, notices, { movesCursor: !this.hasFurtherPages })
    const errors = [...errorsOf(requests, '好友申请加载失败'), ...errorsOf(notices, '系统提醒加载失败')]
    this.set({ loading: false, errors: keepUnchanged(this.state.errors, errors) })
  }

  private take(
    requests: Outcome<FriendRequest>,
    notices: Outcome<CollaborationNotification>,
    { movesCursor }: { movesCursor: boolean },
  ): void {
    const joined = <Item>(list: LoadedList<Item>, outcome: Outcome<Item>, keyOf: (item: Item) => string) => {
      // False after a failure and undefined for a list that wasn't asked for; both keep the list.
      const page = outcome.status === 'fulfilled' && outcome.value
      if (!page) return list
      // While only the first page is shown it replaces the list, so entries that the service no
      // longer returns disappear.
      const items = mergeByKey(this.hasFurtherPages ? list.items : [], page.items, keyOf)
      return keepUnchanged(list, { items, cursor: movesCursor ? nextCursor(page) : list.cursor })
    }
    this.set({
      requests: joined(this.state.requests, requests, requestKey),
      notices: joined(this.state.notices, notices, noticeKey),
    })
  }
}
