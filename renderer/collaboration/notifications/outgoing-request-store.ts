/*
 * Keeps the list of sent requests in one of two modes. After `restart` it reloads the first page
 * on a timer and replaces the list each time; after `loadMore` the timer is off and pages are
 * added behind one another. Only another `restart` goes back to refreshing.
 */
import type { FriendRequest, ListPage } from '../../../common/collaboration/index.ts'
import { LatestRun, Store } from '../../base/index.ts'
import { mergeByKey } from '../inbox/list-rules.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { collaborationErrorText, failedActionText } from '../service/failures.ts'
import { nextCursor } from '../service/requests.ts'
import { requestKey } from './notification-events.ts'

const refreshEveryMs = 10_000

interface OutgoingRequestState {
  requests: FriendRequest[]
  cursor?: string
  loading: boolean
  error: string
}

/** The friend requests that the user has sent. */
export class OutgoingRequestStore extends Store<OutgoingRequestState> {
  private readonly loads = new LatestRun(this.signal)
  private cancelRefresh: (() => void) | undefined

  constructor(first: ListPage<FriendRequest>) {
    super({ requests: first.items, cursor: nextCursor(first), loading: false, error: '' })
  }

  /** Loads the first page now, and again and again until `stop`. */
  restart(): void {
    // Also sets `loading` to false, without which `refresh` would skip its load if one was still
    // running.
    this.stop()
    this.refresh()
  }

  stop(): void {
    this.cancelRefresh?.()
    this.loads.abort()
    this.set({ loading: false })
  }

  /** Ends the refreshing, which would drop the further pages again. */
  async loadMore(): Promise<void> {
    const { requests, cursor, loading } = this.state
    if (!cursor || loading) return
    // `requests` and `cursor` were read before this, and the load below continues from them.
    this.stop()
    await this.load(requests, cursor)
  }

  private refresh(): void {
    // The next turn is set before the check, so a slow load costs one turn and doesn't end the
    // refreshing.
    this.cancelRefresh = this.timers.after(refreshEveryMs, () => this.refresh())
    if (!this.state.loading) void this.load([])
  }

  private async load(known: FriendRequest[], cursor?: string): Promise<void> {
    this.set({ loading: true })
    try {
      await this.loads.run(
        signal => CollaborationApi.friendRequests({ direction: 'outgoing', cursor }, signal),
        page => {
          // A refresh passes an empty `known`, so its page stands alone; a further page joins what
          // was there.
          const requests = mergeByKey(known, page.items, requestKey)
          this.set({ requests, cursor: nextCursor(page), loading: false, error: '' })
        },
      )
    } catch (failure) {
      // The two texts differ because a failed refresh is tried again by the timer, whereas a
      // failed further page waits for the user.
      const error = cursor
        ? failedActionText(failure, '更多申请加载失败')
        : collaborationErrorText(failure, '发出的好友申请加载失败')
      this.set({ loading: false, error })
    }
  }
}
