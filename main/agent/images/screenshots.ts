/*
 * Takes the PNG out of a browser capture's result, and finds it again in the runtime's history
 * when only the display item's id is at hand. Recovery splits that id into turn and item, pages
 * through the turn within a budget of pages and time, and hands the item to the same extraction. A
 * search that fails and a picture that can't be used end in the same error.
 */
import { turnIdOf } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { ItemEntry, Page } from '../../../common/runtime/index.ts'
import { fieldsOf, isTextBetween, matches } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sniffImageType } from '../../../lib/pure/sniff-image-type.ts'
import { listOf } from '../display/item-text.ts'
import { isBrowserCapture } from '../display/tool-kinds.ts'

export const screenshotLimitBytes = 4 * MiB

const pngPrefix = 'data:image/png;base64,'
const search = { pages: 20, pageSize: 25, totalMs: 8000, pageMs: 5000 }

export const imageUnavailable = () => new DesktopError('IMAGE_UNAVAILABLE', '图片加载失败，历史图像暂不可用。')

/** The PNG in the result of a `browser_capture` call. */
export function extractBrowserScreenshot(runtimeItem: unknown): Buffer | undefined {
  const item = fieldsOf(runtimeItem)
  // Only an explicit false rules the item out; a missing success field doesn't.
  if (!isBrowserCapture(item) || item.success === false) return undefined
  const url = listOf(item.contentItems)
    .map(fieldsOf)
    .find(({ type }) => type === 'inputImage')?.imageUrl
  // Base64 grows data by a third, so 4 MiB of picture needs about 5.4 MiB of text and fits under
  // this bound.
  if (!isTextBetween(url, 0, 6 * MiB) || !matches(url, /^data:image\/png;base64,[A-Za-z0-9+/]+={0,2}$/))
    return undefined
  const bytes = Buffer.from(url.slice(pngPrefix.length), 'base64')
  return bytes.length <= screenshotLimitBytes && sniffImageType(bytes) === 'image/png' ? bytes : undefined
}

export type ListTurnItems = (
  params: { turnId: string; cursor: string | undefined; limit: number; sortDirection: 'desc' },
  timeoutMs: number,
) => Promise<Page<ItemEntry>>

/** Finds a screenshot again in the runtime's history, by the id of its display item. */
export async function recoverHistoryImage(key: string, list: ListTurnItems, check: () => void): Promise<Buffer> {
  const turnId = turnIdOf(key)
  // One separator follows the turn id: after a turn id of 4 characters, the item id starts at
  // index 5.
  const itemId = key.slice(turnId.length + 1)
  const item = turnId && itemId && (await findItem(turnId, itemId, list, check).catch(() => undefined))
  const bytes = extractBrowserScreenshot(item)
  if (!bytes) throw imageUnavailable()
  return bytes
}

async function findItem(turnId: string, itemId: string, list: ListTurnItems, check: () => void) {
  const isOfTurn = (entry: ItemEntry) => entry.turnId === turnId && typeof entry.item.id === 'string'
  const deadline = performance.now() + search.totalMs
  const cursors: string[] = []
  while (cursors.length < search.pages && performance.now() < deadline) {
    check()
    const params = { turnId, cursor: cursors.at(-1), limit: search.pageSize, sortDirection: 'desc' } as const
    // With 2 seconds left before the deadline, the page gets 2 seconds instead of 5.
    const { data, nextCursor } = await list(params, Math.min(search.pageMs, deadline - performance.now()))
    check()
    if (data.length > search.pageSize || !data.every(isOfTurn)) break
    const found = data.find(({ item }) => item.id === itemId)
    if (found) return found.item
    // A cursor seen before would lead through the same pages again, so it ends the search.
    if (data.length === 0 || !isTextBetween(nextCursor, 1, 8192) || cursors.includes(nextCursor)) break
    cursors.push(nextCursor)
  }
  return undefined
}
