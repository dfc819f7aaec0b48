/*
 * Reads afresh, in full, the turns that the loaded items belong to, and returns their projected
 * items in the order of the navigation index. Turns are picked first, then each is paged through,
 * and every item is checked, projected and measured before it is kept. Limits on turns, items,
 * bytes and pages bound the work, and going over one throws instead of shortening the result.
 */
import { type ConversationState, type DisplayItem, turnIdOf } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { ItemEntry, Page, RuntimeItem } from '../../../common/runtime/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'

export interface SharingHistoryDependencies {
  /** The turn's items, oldest first. */
  readPage(turnId: string, cursor: string | undefined): Promise<Page<ItemEntry>>
  /** Is given the item with its turn's id in front of its own. */
  project(item: RuntimeItem): Promise<DisplayItem>
  /** Throws when the session or the account has changed. */
  check(): void
}

const limits = { turns: 100, items: 5000, bytes: 64 * MiB, cursorsPerTurn: 50 }

const tooMuch = (message: string) => new DesktopError('SHARE_HISTORY_LIMIT', message)
const unsound = (message: string) => new DesktopError('SHARE_HISTORY_INVALID', message)
const incomplete = () => tooMuch('分享历史不完整或超过读取范围，请缩小范围。')

/** Every item of each turn of which some are loaded. It returns all of them or throws. */
export async function sharingHistory(
  { items: loaded, navigation }: Pick<ConversationState, 'items' | 'navigation'>,
  dependencies: SharingHistoryDependencies,
): Promise<DisplayItem[]> {
  // Without an index there is nothing to read by, so the loaded items are returned in a new array.
  if (!navigation) return [...loaded]
  const shared = new Map<string, DisplayItem>()
  let bytes = 0
  for (const turnId of turnsToShare(loaded, navigation.turnIds)) {
    for await (const item of itemsOfTurn(turnId, dependencies)) {
      // Tested before adding: item 5000 is kept and item 5001 throws.
      if (shared.size === limits.items) throw incomplete()
      if (shared.has(item.id)) throw unsound('分享历史分页重复，请重新打开会话。')
      const projected = await dependencies.project(item)
      dependencies.check()
      // Counts the UTF-8 bytes of the JSON form, summed over all turns.
      bytes += Buffer.byteLength(JSON.stringify(projected))
      if (bytes > limits.bytes) throw tooMuch('分享预览超过 64 MiB，请缩小范围。')
      shared.set(item.id, projected)
    }
    // A loaded item that the fresh read didn't bring means the thread has changed since it was
    // loaded.
    const hasLost = loaded.some(({ id }) => turnIdOf(id) === turnId && !shared.has(id))
    if (hasLost) throw unsound('分享历史已变化，请重新打开会话。')
  }
  return [...shared.values()]
}

function turnsToShare(loaded: readonly DisplayItem[], indexed: readonly string[]): string[] {
  const wanted = new Set(loaded.map(({ id }) => turnIdOf(id)))
  const turnIds = indexed.filter(id => wanted.has(id))
  // With items of turns A and C and an index of A, B, C, the result is A, C. If the index lacks C,
  // one turn is left of two wanted, and this throws.
  if (turnIds.length < wanted.size || turnIds.length > limits.turns) {
    throw tooMuch('分享历史范围过大或已变化，请重新打开会话。')
  }
  return turnIds
}

async function* itemsOfTurn(turnId: string, { readPage, check }: SharingHistoryDependencies) {
  const isOfTurn = (entry: ItemEntry | null) => entry?.turnId === turnId && isTextBetween(entry.item?.id, 1, Infinity)
  const cursors: string[] = []
  while (true) {
    check()
    const { data, nextCursor } = await readPage(turnId, cursors.at(-1))
    check()
    if (!Array.isArray(data) || !data.every(isOfTurn)) throw incomplete()
    yield* data.map(({ item }) => ({ ...item, id: `${turnId}:${item.id}` }))
    if (!nextCursor) return
    // A further cursor after an empty page, or one seen before, could keep the loop going forever.
    // With 50 cursors followed, a turn gets at most 51 pages.
    if (data.length === 0 || cursors.includes(nextCursor) || cursors.length === limits.cursorsPerTurn) {
      throw unsound('分享历史分页异常，请重试。')
    }
    cursors.push(nextCursor)
  }
}
