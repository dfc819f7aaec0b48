/*
 * Fetches a turn's items page by page as an async generator, so a caller can check between pages
 * whether its work still counts and stop without asking for the rest.
 */
import type { DisplayItem } from '../../../common/conversation/index.ts'
import type { ItemEntry, Page, RuntimeItem } from '../../../common/runtime/index.ts'
import type { RequestHost, RuntimeLink } from '../request-host.ts'
import { runtimePages } from '../runtime-pages.ts'

export interface ReconciliationHost extends RequestHost {
  projectItem(item: RuntimeItem, id: string): DisplayItem
}

/** The items of one turn in the order of the runtime's history. */
export async function* turnItemPages(
  client: RuntimeLink,
  threadId: string,
  turnId: string,
): AsyncGenerator<ItemEntry[]> {
  const params = { threadId, turnId, limit: 100, sortDirection: 'asc' }
  const readPage = (cursor: string | null) =>
    client.request('thread/items/list', { ...params, cursor }) as Promise<Page<ItemEntry>>
  for await (const entries of runtimePages(readPage, () => new Error('Repeated history cursor'))) {
    // Passing a malformed page on as empty would make the turn look as if it lacked the item that
    // is sought.
    if (!Array.isArray(entries)) throw new Error('Missing canonical items')
    yield entries
  }
}
