import type { DisplayItem } from '../../../common/conversation/index.ts'
import type { ItemEntry, Page, RuntimeItem } from '../../../common/runtime/index.ts'
import type { RequestHost, RuntimeLink } from '../request-host.ts'

export interface ReconciliationHost extends RequestHost {
  projectItem(item: RuntimeItem, id: string): DisplayItem
}

/** The items of one turn in the order of the runtime's history. */
export async function* turnItemPages(
  client: RuntimeLink,
  threadId: string,
  turnId: string,
): AsyncGenerator<ItemEntry[]> {
  const seen = new Set<string>()
  let cursor: string | undefined
  do {
    const params = { threadId, turnId, limit: 100, sortDirection: 'asc', cursor }
    const page = (await client.request('thread/items/list', params)) as Page<ItemEntry>
    if (!Array.isArray(page.data)) throw new Error('Missing canonical items')
    yield page.data
    cursor = page.nextCursor ?? undefined
    if (cursor && seen.has(cursor)) throw new Error('Repeated history cursor')
    if (cursor) seen.add(cursor)
  } while (cursor)
}
