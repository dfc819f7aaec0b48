/*
 * Searches and pages through the people who may be added to a group. Typed text enters the state
 * at once but becomes the query only after a short pause, which then starts a fresh list. `reload`
 * and `loadMore` share one `LatestRun` and differ in what they build on: an empty list, or the
 * known candidates and their cursor.
 */
import type { CollaborationFriend } from '../../../../common/collaboration/index.ts'
import { LatestRun, Store } from '../../../base/index.ts'
import { friendKey, mergeByKey } from '../../inbox/list-rules.ts'
import { CollaborationApi } from '../../service/collaboration-api.ts'
import { nextCursor } from '../../service/requests.ts'

const searchAfterMs = 250

interface CandidateState {
  search: string
  candidates: CollaborationFriend[]
  cursor?: string
  loading: boolean
  loadingMore: boolean
  failure?: unknown
}

/** The friends who could join a group. */
export class CandidateStore extends Store<CandidateState> {
  private readonly loads = new LatestRun(this.signal)
  private cancelSearch: (() => void) | undefined
  private query = ''

  constructor() {
    super({ search: '', candidates: [], loading: true, loadingMore: false })
  }

  search(search: string): void {
    this.set({ search })
    this.cancelSearch?.()
    // Spaces around the text, or typing that returns to the current query within the pause, cause
    // no request. The pending timer is already cancelled by then.
    if (search.trim() === this.query) return
    this.cancelSearch = this.timers.after(searchAfterMs, () => {
      this.query = search.trim()
      // The cursor belongs to the results of the old query and must not continue the new one.
      this.set({ cursor: undefined })
      void this.reload()
    })
  }

  reload(): Promise<void> {
    // `loadingMore` is cleared too, since the new list replaces the one a further page would have
    // extended.
    this.set({ loading: true, loadingMore: false })
    return this.load([])
  }

  async loadMore(): Promise<void> {
    const { candidates, cursor, loading, loadingMore } = this.state
    if (!cursor || loading || loadingMore) return
    this.set({ loadingMore: true })
    await this.load(candidates, cursor)
  }

  private async load(known: CollaborationFriend[], cursor?: string): Promise<void> {
    const settled = { loading: false, loadingMore: false, failure: undefined }
    try {
      await this.loads.run(
        signal => CollaborationApi.memberCandidates({ cursor, query: this.query }, signal),
        page =>
          this.set({ ...settled, candidates: mergeByKey(known, page.items, friendKey), cursor: nextCursor(page) }),
      )
    } catch (failure) {
      // Candidates and cursor are left as they were, so a failed further page can be asked for
      // again.
      this.set({ ...settled, failure })
    }
  }
}
