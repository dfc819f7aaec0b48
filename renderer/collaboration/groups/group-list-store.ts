/*
 * Holds the list of groups and keeps it current by polling the first page, while further pages are
 * loaded on demand. `query` is the search that is wanted and `shownQuery` the one that the list
 * answers; `loading` covers the time between them. Once a further page has been added,
 * `hasFurtherPages` makes polls merge into the list instead of replacing it. Other parts of the
 * program change single entries through `changeGroup` and `removeGroup`, without a request.
 */
import type { BusinessChangesEvent } from '../../../common/account/index.ts'
import type { ResearchGroup } from '../../../common/collaboration/index.ts'
import { keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import { compareText, mergeByKey, mergeUniqueBy, pinOf, withoutRecalled, withPin } from '../inbox/list-rules.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { isAccessLost } from '../service/failures.ts'
import { readConversationPin, setConversationPin } from '../service/pins.ts'
import { nextCursor } from '../service/requests.ts'
import { type Poller, startCollaborationPoller } from '../sync/poller.ts'

const pollEveryMs = 5000
/**
 * How long typing must pause before a search is sent.
 */
const searchAfterMs = 250

const groupKey = (group: ResearchGroup) => group.group_id

/**
 * Each step compares b with a, which puts the greater value first. With a pinned and b not, the
 * first line gives 0 - 1 = -1, so a leads. A missing `pinned` counts as false, and the id settles
 * ties.
 */
const pinnedThenLatest = (a: ResearchGroup, b: ResearchGroup) =>
  Number(b.pinned === true) - Number(a.pinned === true) ||
  compareText(b.updated_at, a.updated_at) ||
  compareText(b.group_id, a.group_id)

interface GroupListState {
  groups: ResearchGroup[]
  /** Of the next page. */
  cursor?: string
  /** The list doesn't answer the present search yet. */
  loading: boolean
  loadingMore: boolean
  pinning: boolean
  listFailure?: unknown
  moreFailure?: unknown
}

/** The research groups that the user belongs to. */
export class GroupListStore extends Store<GroupListState> {
  private readonly moreLoads = new LatestRun(this.signal)
  private poller: Poller | undefined
  private cancelSearch: (() => void) | undefined
  private query = ''
  /** The search that the list answers. Its cursor is worth nothing in another one. */
  private shownQuery = ''
  /**
   * While true, `cursor` belongs to the last page loaded, and a poll mustn't set it back to that
   * of the first.
   */
  private hasFurtherPages = false

  constructor(private readonly onAccessLost: () => void) {
    super({ groups: [], loading: true, loadingMore: false, pinning: false })
  }

  /** Polls until the returned function is called. */
  watch(): () => void {
    // The poller is also the function that stops it. It is kept in a field so that `refresh` can
    // reach it; before `watch` is called, `refresh` does nothing.
    this.poller = startCollaborationPoller(signal => this.poll(signal), pollEveryMs, {
      scope: { kind: 'group' },
      onChanges: event => this.hear(event),
      onRetry: () => this.state.moreFailure && this.loadMoreGroups(),
    })
    return this.poller
  }

  refresh(): void {
    this.poller?.refresh()
  }

  search(text: string): void {
    // The trimmed text is compared, so a space typed at the end starts no new search.
    if (text.trim() === this.query) return
    this.query = text.trim()
    this.hasFurtherPages = false
    // A page still on its way belongs to the old search and would mix its groups into the new one.
    // `loading` then keeps `loadMoreGroups` from using the old cursor.
    this.moreLoads.abort()
    this.cancelSearch?.()
    this.set({ loading: true, loadingMore: false, listFailure: undefined, moreFailure: undefined })
    this.cancelSearch = this.timers.after(searchAfterMs, () => this.refresh())
  }

  /** For when another group is opened. */
  forgetMoreFailure(): void {
    this.set({ moreFailure: undefined })
  }

  async loadMoreGroups(): Promise<void> {
    const { cursor, loading, loadingMore } = this.state
    if (!cursor || loading || loadingMore) return
    this.set({ loadingMore: true, moreFailure: undefined })
    try {
      await this.moreLoads.run(
        signal => CollaborationApi.researchGroups({ cursor, query: this.query }, signal),
        page => {
          this.hasFurtherPages = true
          const groups = mergeByKey(this.state.groups, page.items, groupKey)
          this.set({ groups, cursor: nextCursor(page), loadingMore: false })
        },
      )
    } catch (moreFailure) {
      // The cursor is left alone, so a retry asks for the same page again.
      this.set({ loadingMore: false, moreFailure })
    }
  }

  /** For a group that was just created, which a search would hide. */
  async reloadUnfiltered(): Promise<void> {
    // Read before anything is reset: if the request fails, the search and the list stay as they
    // are.
    const page = await CollaborationApi.researchGroups()
    this.moreLoads.abort()
    this.query = ''
    this.shownQuery = ''
    this.hasFurtherPages = false
    this.show(page.items)
    this.set({ cursor: nextCursor(page), loading: false, loadingMore: false })
  }

  /** Gives the listed groups their present values, and neither adds nor removes one. */
  async updateListed(): Promise<void> {
    const { items } = await CollaborationApi.researchGroups({ query: this.query })
    // Groups that the answer doesn't contain, such as those of later pages, keep their present
    // entry.
    this.show(this.state.groups.map(group => items.find(fresh => fresh.group_id === group.group_id) ?? group))
  }

  /** For the standalone list, which shows the groups in this order. */
  async toggleGroupPin({ group_id: id, pinned, pin_revision }: ResearchGroup): Promise<void> {
    if (this.state.pinning) return
    this.set({ pinning: true })
    try {
      const { revision } = await readConversationPin({ kind: 'group', id })
      // The revision known from the list goes first. The one just read is used when the entry has
      // none.
      const pin = await setConversationPin({ kind: 'group', id }, pin_revision ?? revision, !pinned)
      this.changeGroup(id, group => withPin(group, pin))
      // Sorted here so that the group moves at once, without waiting for a poll.
      this.show(this.state.groups.toSorted(pinnedThenLatest))
    } finally {
      this.set({ pinning: false })
    }
  }

  changeGroup(groupId: string, change: (group: ResearchGroup) => ResearchGroup): void {
    this.changeGroups(group => (group.group_id === groupId ? change(group) : group))
  }

  changeGroups(change: (group: ResearchGroup) => ResearchGroup): void {
    this.show(this.state.groups.map(change))
  }

  removeGroup(groupId: string): void {
    this.show(this.state.groups.filter(group => group.group_id !== groupId))
  }

  /** A poll reads only the first page, and these may lie on a later one. */
  private hear({ page }: BusinessChangesEvent): void {
    for (const { entity_type, entity_id, change_kind, message_id } of page?.items ?? []) {
      if (entity_type !== 'group') continue
      if (change_kind === 'recalled' && message_id)
        this.changeGroup(entity_id, group => withoutRecalled(group, message_id))
      // A group removed here returns with a later poll if the server still lists it.
      if (change_kind === 'removed' || change_kind === 'permission') this.removeGroup(entity_id)
    }
  }

  private async poll(signal: AbortSignal): Promise<void> {
    const { query } = this
    try {
      const page = await CollaborationApi.researchGroups({ query }, signal)
      // The search changed during the request, so this answer is dropped. `search` has already
      // scheduled a refresh for the new one.
      if (query !== this.query) return
      this.shownQuery = query
      const known = this.state.groups
      // The pin is carried over from the known entry, so a poll doesn't overwrite the one the list
      // shows.
      const fresh = page.items.map(group => withPin(group, pinOf(known.find(old => old.group_id === group.group_id))))
      // With 20 groups on the first page and 20 more loaded, replacing would cut the list back to
      // 20. Without further pages it is right to replace, as groups that are gone then disappear.
      // `search` resets the flag, so the first answer to a new search replaces the old list.
      this.show(this.hasFurtherPages ? mergeUniqueBy(fresh, known, groupKey) : fresh)
      this.set({
        cursor: this.hasFurtherPages ? this.state.cursor : nextCursor(page),
        loading: false,
        listFailure: undefined,
      })
    } catch (listFailure) {
      if (signal.aborted) return
      // A failed poll ends `loading` only if the list already answers the present search.
      this.set({ loading: this.query !== this.shownQuery, listFailure })
      if (isAccessLost(listFailure)) {
        this.show([])
        this.onAccessLost()
      }
      // Thrown on so that the poller learns of the failure as well.
      throw listFailure
    }
  }

  private show(groups: ResearchGroup[]): void {
    this.set({ groups: keepUnchanged(this.state.groups, groups) })
  }
}
