import { type ConversationSearchPage, searchItems } from '../../../common/conversation/index.ts'
import { keepUnchanged, Store } from '../../base/index.ts'
import { type CloudSessionTarget, pollCloudSessionRead } from '../client/index.ts'
import { type ItemRun, meets, runOf, withNewestPage, withOlderPage } from './item-run.ts'

interface HistoryDependencies {
  revision: number
  target: CloudSessionTarget
  /** What the user has asked for by reading upwards is about to be put in front. */
  onOlder: () => void
}

const maxPagesAcrossGap = 25

/** All items of one session that the window has: the newest page, those that were it before, and older ones. */
export class SessionHistory extends Store<ItemRun> {
  /** The cursors of pages that are known to end among the held items, or just before them. */
  private readonly joints = new Set<string | null>()
  private hasOlderPages = false

  constructor(private readonly dependencies: HistoryDependencies) {
    super({ items: [], cursor: null })
  }

  /** More than a page may have come since the last one. Then this reads back from it to what the user has loaded. */
  async reachBack(newest: ItemRun, signal: AbortSignal): Promise<ItemRun> {
    let run = newest
    try {
      for (let page = 0; page < maxPagesAcrossGap && this.hasOlderPages; page++) {
        if (run.cursor === null || meets(run, this.state)) return run
        run = withOlderPage(run, await this.read(run.cursor, signal))
      }
    } catch {
      // The history begins anew from what has been read, and the rest can be loaded again.
    }
    return run
  }

  takeNewest(page: ItemRun): void {
    const joined = withNewestPage(this.state, page)
    if (!joined) {
      this.joints.clear()
      this.hasOlderPages = false
    }
    this.joints.add((joined ?? page).cursor)
    this.set(keepUnchanged(this.state, joined ?? page))
  }

  /** For a user who reads upwards. */
  load(cursor: string, signal: AbortSignal): Promise<ItemRun> {
    return this.add(cursor, signal, this.dependencies.onOlder)
  }

  /**
   * Each page that is searched is loaded too, so that its matches can be shown. A view that follows the newest messages
   * goes on doing so. Without a cursor, it is the newest page.
   */
  async search(query: string, cursor: string | undefined, signal: AbortSignal): Promise<ConversationSearchPage> {
    const page = await this.add(cursor, signal)
    return { matches: searchItems(page.items, query), nextCursor: page.cursor, scanned: page.items.length }
  }

  private async add(cursor: string | undefined, signal: AbortSignal, onOlder?: () => void): Promise<ItemRun> {
    const page = await this.read(cursor, signal)
    const followsOn = (cursor !== undefined && this.joints.has(cursor)) || meets(page, this.state)
    if (signal.aborted || this.ended || !followsOn) return page
    const joined = withOlderPage(this.state, page)
    this.joints.add(page.cursor)
    if (joined.items !== this.state.items) {
      this.hasOlderPages = true
      onOlder?.()
    }
    this.set(joined)
    return page
  }

  private async read(cursor: string | undefined, signal: AbortSignal): Promise<ItemRun> {
    const { revision, target } = this.dependencies
    return runOf(await pollCloudSessionRead(revision, target, cursor, signal))
  }
}
