/*
 * Searches a conversation for the user's query, either in the loaded items or in one page fetched
 * from the runtime. A fetched page is checked for soundness, reduced to messages, projected to
 * display items, and cleared of internal messages before the search. The caller moves on by
 * passing back `nextCursor`; nothing is kept between calls.
 */
import type { ConversationSearchPage } from '../../../common/conversation/index.ts'
import { isMessage, searchItems } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { ItemEntry, Page } from '../../../common/runtime/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { hideInternalControlMessages } from '../messages/internal-control.ts'
import { conversationFence, historyPageTimeoutMs, type ReadingHost, requireAccount } from './reading-host.ts'

const pageSize = 100

/** Searches one page of the history. The window goes on with `nextCursor`, and may stop at any page. */
export async function searchConversation(
  host: ReadingHost,
  query: string,
  cursor?: string | null,
): Promise<ConversationSearchPage> {
  await host.guard()
  const { owner } = host
  const { threadId, items, navigation } = host.state
  // Internal messages are removed first, so they can't show up as matches.
  const search = (among: typeof items) => searchItems(hideInternalControlMessages(among, host.userMessages), query)
  // No `navigation` means that all items are loaded, so the answer is complete at once and a
  // cursor can't be valid.
  if (!navigation) {
    if (cursor) throw invalidInput('搜索分页已失效。')
    return { matches: search(items), nextCursor: null, scanned: items.length }
  }
  if (!threadId) throw new DesktopError('INVALID_THREAD', '请先打开会话。')

  const fence = conversationFence(host, 'SESSION_CHANGED', '会话已切换，请重新搜索。')
  const client = await fence.after(host.connect())
  const params = { threadId, cursor, limit: pageSize, sortDirection: 'asc' } as const
  const page = await fence.after(client.request('thread/items/list', params, historyPageTimeoutMs))
  // The index is read anew: a turn may have begun meanwhile.
  if (!isSoundPage(page, cursor, host.state.navigation?.turnIds ?? [])) {
    throw new DesktopError('INVALID_THREAD', '搜索历史分页异常，请重试。')
  }
  // The turn is put before the item's id to match the ids of loaded items: 'question' in turn 't'
  // becomes 't:question'.
  const messages = page.data
    .filter(({ item }) => isMessage(item))
    .map(({ turnId, item }) => host.projectItem({ ...item, id: `${turnId}:${item.id}` }))
  await requireAccount(host, owner, '账号已切换，请重新搜索。')
  fence.check()
  // `scanned` counts every entry of the page, also those that aren't messages.
  return { matches: search(messages), nextCursor: page.nextCursor ?? null, scanned: page.data.length }
}

function isSoundPage({ data, nextCursor }: Page<ItemEntry>, cursor: unknown, turnIds: readonly string[]): boolean {
  const isKnown = (entry: ItemEntry | null) =>
    entry && turnIds.includes(entry.turnId) && isTextBetween(entry.item?.id, 1, Infinity)
  if (!Array.isArray(data) || data.length > pageSize || !data.every(isKnown)) return false
  // The last page may be empty. A page that names a successor must hold entries and a new cursor,
  // or the search could go on without progress.
  if (nextCursor === null || nextCursor === undefined) return true
  return isTextBetween(nextCursor, 0, 8192) && nextCursor !== cursor && data.length > 0
}
