/*
 * Fills the conversation state with the past of the thread it shows: item pages going backwards,
 * whole turns, or one turn picked from the navigation. The loaders wait on the runtime, so they
 * work under a fence for the thread and leave the state alone once it has moved on. What they load
 * goes through one merge into the items already shown. Two places in the past are remembered
 * between calls, one for items and one for turn times, and both go back to the start together when
 * another thread is shown.
 */
import type { ConversationState, DisplayItem } from '../../../../common/conversation/index.ts'
import { invalidInput } from '../../../../common/errors/index.ts'
import type { Fence } from '../../../../common/fence.ts'
import type { ItemEntry, RuntimeTurn } from '../../../../common/runtime/index.ts'
import { mergeHistoryItems, mergeNavigation } from '../../messages/merge-history.ts'
import { loadNavigationIndex } from '../../messages/navigation-index.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import { runtimePages } from '../../runtime-pages.ts'
import type { ConnectionContext } from '../context.ts'
import type { ItemProjection } from '../item-projection.ts'
import type { RuntimeConnector } from '../runtime/runtime-connector.ts'
import { invalidThread, longRequestMs } from './thread-queries.ts'

interface ThreadHistoryDependencies {
  context: ConnectionContext
  connector: RuntimeConnector
  projection: ItemProjection
}

const itemsPerPage = 30
/**
 * For reads that follow one list to its end, the navigation and a single turn, where large pages
 * save requests.
 */
const oldestFirst = { limit: 100, sortDirection: 'asc' } as const

export const loadingCancelled = '会话加载已取消。'

/** How much of the thread's past the state shows. */
export class ThreadHistory {
  /** Of the next older page. Null before the first page and after the last. */
  historyCursor: string | null = null
  /**
   * A walk through the turn list, separate from `historyCursor`, since one page of 100 turns can
   * cover many pages of 30 items. The flag is needed because a null cursor alone could mean either
   * the start or the end.
   */
  private timings: { cursor: string | null; isExhausted: boolean } = { cursor: null, isExhausted: false }

  constructor(private readonly dependencies: ThreadHistoryDependencies) {}

  /** Shows another thread, or none, with nothing loaded yet. */
  showThread(threadId: string | null): void {
    const { state, subAgents } = this.dependencies.context
    // Showing the same thread again keeps its subagents; a change of id, also to null, disposes of
    // them.
    if (threadId !== state.threadId) subAgents?.dispose()
    state.threadId = threadId
    state.turnId = null
    state.status = 'idle'
    state.items = []
    state.approvals = []
    state.navigation = undefined
    state.turnTimings = undefined
    state.deliverablesPendingTurns = undefined
    state.contextUsage = undefined
    state.error = undefined
    this.rewind()
  }

  /** The next page is the newest again. */
  rewind(): void {
    this.historyCursor = null
    // A new object, not a reset of the old one: a `loadTimings` still under way holds the old
    // object and goes on writing there, so it can't move the new walk.
    this.timings = { cursor: null, isExhausted: false }
  }

  /** A page that comes after the thread has changed is dropped. */
  async moreHistory(): Promise<ConversationState> {
    const { context, connector, projection } = this.dependencies
    if (!context.state.threadId) return context.state
    const client = await connector.connect()
    // Read again, because the thread may have changed or closed while connecting. The fence is
    // taken for this second reading.
    const { threadId } = context.state
    if (!threadId) return context.state
    const fence = context.threadScope(loadingCancelled)
    const request = { threadId, limit: itemsPerPage, sortDirection: 'desc', cursor: this.historyCursor } as const
    const page = await client.request('thread/items/list', request, longRequestMs)
    if (!fence.holds) return context.state
    // The page comes newest first, and the projection is given it in the order in which things
    // happened.
    const items = await projection.load(page.data.toReversed())
    // Without its times a turn still reads well.
    await this.loadTimings(client, threadId, page.data, fence).catch(() => {})
    // The catch above swallows whatever stopped the timings, a change of thread included, so the
    // fence must be asked once more before the state is touched.
    if (!fence.holds) return context.state
    this.merge(items)
    // Moves on only after the merge, so a page that failed or was dropped is asked for again with
    // the same cursor.
    this.historyCursor = page.nextCursor ?? null
    context.changed()
    return context.state
  }

  /**
   * The fence is the caller's, taken after the thread was shown. Telling listeners of the change
   * is left to the caller too.
   */
  async addWholeTurns(turns: RuntimeTurn[] | undefined, fence: Fence): Promise<void> {
    this.merge(await fence.after(this.dependencies.projection.loadTurns(turns)))
  }

  async loadNavigation(): Promise<void> {
    const { context, connector, projection } = this.dependencies
    const { threadId } = context.state
    if (!threadId) return
    const fence = context.threadScope(loadingCancelled)
    const client = await connector.connect()
    const index = await loadNavigationIndex({
      readPage: cursor => client.request('thread/items/list', { threadId, cursor, ...oldestFirst }, longRequestMs),
      project: item => projection.project(item),
      interactions: context.state.interactions,
      userMessages: context.userMessages,
      check: () => fence.check(),
    })
    // Merged with the items and interactions as they are now, after the wait, not as they were
    // when the reading began.
    context.state.navigation = mergeNavigation(index, context.state.items, context.state.interactions)
    context.changed()
  }

  /** Loads the whole turn in which an entry of the navigation stands. */
  async jumpHistory(entryId: string): Promise<ConversationState> {
    const { context, connector, projection } = this.dependencies
    const { threadId, navigation } = context.state
    // An entry that the index doesn't list can still name its turn by its prefix: with the turn id
    // `t1`, the entry `t1:5` leads to `t1`. The colon keeps `t10:5` from matching `t1`.
    const turnId =
      navigation?.entries.find(({ id }) => id === entryId)?.turnId ??
      navigation?.turnIds.find(id => entryId.startsWith(`${id}:`))
    if (!threadId || !turnId) throw invalidInput('该轮次不属于当前会话。')
    const fence = context.threadScope(loadingCancelled)
    const entries = await readTurn(await connector.connect(), threadId, turnId, fence)
    const items = await fence.after(projection.load(entries))
    // An entry `hitl:a` is looked up as the item `a`. If the turn no longer holds it, this throws
    // before anything is merged.
    if (!items.some(({ id }) => id === entryId.replace(/^hitl:/, ''))) {
      throw invalidInput('该轮次内容已变化，请重新打开会话。')
    }
    this.merge(items)
    context.changed()
    return context.state
  }

  /** What is shown already is the newer word, since notifications have kept it so. */
  private merge(loaded: DisplayItem[]): void {
    const { state } = this.dependencies.context
    state.items = mergeHistoryItems(state.items, loaded, state.navigation?.turnIds)
  }

  /**
   * Reads turn pages, newest first, until each turn in `entries` has a time or the list ends. The
   * cursor outlives the call, so the next, older page of items goes on from here instead of from
   * the newest turn.
   */
  private async loadTimings(
    client: RuntimeClient,
    threadId: string,
    entries: ItemEntry[],
    fence: Fence,
  ): Promise<void> {
    const { context } = this.dependencies
    const { timings } = this
    const lacksTiming = (turnId: string) => !context.state.turnTimings?.[turnId]
    while (!timings.isExhausted && entries.some(({ turnId }) => lacksTiming(turnId))) {
      const request = {
        threadId,
        limit: 100,
        sortDirection: 'desc',
        itemsView: 'notLoaded',
        cursor: timings.cursor,
      } as const
      const { data, nextCursor } = await fence.after(client.request('thread/turns/list', request))
      for (const turn of data) {
        // A time the state has already is kept and not replaced by the listed one.
        if (lacksTiming(turn.id)) context.rememberTurn(turn)
      }
      // A cursor that comes back unchanged counts as the end; otherwise a turn that is never
      // listed would keep the loop running.
      timings.isExhausted = !nextCursor || nextCursor === timings.cursor
      timings.cursor = nextCursor
    }
  }
}

async function readTurn(client: RuntimeClient, threadId: string, turnId: string, fence: Fence): Promise<ItemEntry[]> {
  const entries: ItemEntry[] = []
  const readPage = (cursor: string | null) =>
    fence.after(client.request('thread/items/list', { threadId, turnId, cursor, ...oldestFirst }, longRequestMs))
  for await (const page of runtimePages(readPage, () => invalidThread('轮次历史分页异常，请重试。'))) {
    // One foreign entry fails the whole read, so a jump never merges part of a turn or items of
    // another one.
    if (!Array.isArray(page) || page.some(entry => entry.turnId !== turnId)) {
      throw invalidThread('轮次历史与所选位置不一致。')
    }
    entries.push(...page)
  }
  return entries
}
