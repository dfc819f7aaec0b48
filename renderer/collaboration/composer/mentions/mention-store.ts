/*
 * Holds the state of the mention popup and loads its members page by page. A new query text drops
 * the old results at once and, after a short pause, asks for the first page. Further pages go
 * through the same loadMore, which continues from the cursor in the state.
 */
import * as v from 'valibot'
import { type CancelTimer, LatestRun, Store } from '../../../base/index.ts'
import { conversationFeaturesPath, readService } from '../../service/requests.ts'
import type { MentionQuery } from './mention-query.ts'

const searchDelayMs = 150

const memberSchema = v.object({
  principal_id: v.string(),
  display_name: v.string(),
  avatar_path: v.nullish(v.string()),
})
const memberPageSchema = v.object({ items: v.array(memberSchema), next_cursor: v.nullish(v.string()) })

export type MentionMember = v.InferOutput<typeof memberSchema>

interface MentionState {
  /** Absent while the popup is closed. */
  query?: MentionQuery
  members: MentionMember[]
  activeIndex: number
  /**
   * Empty before the first page and after the last one.
   */
  cursor: string
  status: 'loading' | 'loaded' | 'failed'
}

/**
 * Leaves out the query on purpose: set merges, so search can reset the results and still find the
 * query it has to run.
 */
const nothingLoaded: MentionState = { members: [], activeIndex: 0, cursor: '', status: 'loading' }

/** Searches a group's members for what is typed after an "@". */
export class MentionStore extends Store<MentionState> {
  private readonly requests = new LatestRun(this.signal)
  private cancelWait?: CancelTimer

  constructor(private readonly groupId: string | undefined) {
    super(nothingLoaded)
  }

  follow(query: MentionQuery | undefined): void {
    if (!this.groupId) return
    // The same text at another position only updates the range. Closing the popup counts as a
    // change, so it also stops a search that is waiting or under way.
    const isSameSearch = query?.text === this.state.query?.text
    this.set({ query })
    if (!isSameSearch) this.search()
  }

  search(): void {
    this.cancelWait?.()
    this.requests.abort()
    this.set(nothingLoaded)
    if (this.state.query) this.cancelWait = this.timers.after(searchDelayMs, () => void this.loadMore())
  }

  async loadMore(): Promise<void> {
    const { query, cursor, members } = this.state
    if (!query || !this.groupId) return
    // An empty cursor spreads to nothing, so the first request reads q=zh&page_size=50 without a
    // cursor parameter.
    const parameters = new URLSearchParams({ q: query.text, page_size: '50', ...(cursor && { cursor }) })
    const path = `${conversationFeaturesPath({ kind: 'group', id: this.groupId })}/members?${parameters}`
    this.set({ status: 'loading' })
    try {
      await this.requests.run(
        signal => readService(memberPageSchema, path, { signal }),
        ({ items, next_cursor }) => {
          // Pages can overlap, and the list uses the id as its key, so those already listed are
          // left out.
          const added = items.filter(item => !members.some(listed => listed.principal_id === item.principal_id))
          this.set({ members: [...members, ...added], cursor: next_cursor ?? '', status: 'loaded' })
        },
      )
    } catch {
      // Members and cursor stay as they were, so loadMore can ask for the same page again.
      this.set({ status: 'failed' })
    }
  }

  /** An index beyond either end comes round from the other. */
  activate(index: number): void {
    // With five members, -1 becomes 4 and 5 becomes 0. An empty list is handled apart, because a
    // remainder by zero is NaN.
    const count = this.state.members.length
    this.set({ activeIndex: count === 0 ? 0 : (index + count) % count })
  }
}
