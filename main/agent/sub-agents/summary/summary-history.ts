/*
 * Supplies the rebuild with raw history through the link. Threads and turns are fetched at each
 * call, while the items of an ended turn come from memory until its record changes or `forget`
 * drops them.
 */
import type { RuntimeItem, RuntimeThread, RuntimeTurn } from '../../../../common/runtime/index.ts'
import { type RootLink, readAllPages } from '../root-link.ts'

const keyOf = (threadId: string, turnId: string) => `${threadId}:${turnId}`

/** Reads the runtime's history of a root and its children, and remembers the items of turns that have ended. */
export class SummaryHistory {
  private readonly settled = new Map<string, { turn: string; items: RuntimeItem[] }>()

  constructor(private readonly link: RootLink) {}

  threads(): Promise<RuntimeThread[]> {
    const filter = { ancestorThreadId: this.link.rootThreadId, modelProviders: [] }
    return readAllPages('SUMMARY', paging => this.link.rpc('thread/list', { ...filter, ...paging }))
  }

  turns(threadId: string): Promise<RuntimeTurn[]> {
    return readAllPages('SUMMARY', paging =>
      this.link.rpc('thread/turns/list', { threadId, sortDirection: 'asc', itemsView: 'notLoaded', ...paging }),
    )
  }

  async items(threadId: string, turn: RuntimeTurn): Promise<RuntimeItem[]> {
    const key = keyOf(threadId, turn.id)
    const cached = this.settled.get(key)
    // The whole turn record is compared, so a change in its status or error also leads to a new
    // read.
    if (cached?.turn === JSON.stringify(turn)) return cached.items
    const entries = await readAllPages('SUMMARY', paging =>
      this.link.rpc('thread/items/list', { threadId, turnId: turn.id, sortDirection: 'asc', ...paging }),
    )
    // One entry of another turn, or without an id, fails the whole read before anything is stored.
    if (entries.some(({ turnId, item }) => turnId !== turn.id || typeof item?.id !== 'string')) {
      throw new Error('SUMMARY_WRONG_TURN')
    }
    // If an id comes twice, the later version takes the place of the earlier: a1, b, a2 gives a2,
    // b.
    const items = [...new Map(entries.map(({ item }) => [item.id, item])).values()]
    // A running turn can still gain items, so it is read anew each time.
    if (turn.status !== 'inProgress') this.settled.set(key, { turn: JSON.stringify(turn), items })
    return items
  }

  /** Without both ids, every turn. */
  forget(threadId?: string, turnId?: string): void {
    if (threadId && turnId) this.settled.delete(keyOf(threadId, turnId))
    else this.settled.clear()
  }
}
