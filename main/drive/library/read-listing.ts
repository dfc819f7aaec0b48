/*
 * Reads the library's items and folders through a query function that the caller supplies, and
 * turns the service's records into the app's own types. Items come page by page until the first
 * page's total is reached, folders in a single answer. The listing is all or nothing: one
 * unreadable record or pages that don't fit together make the whole read fail.
 */
import * as v from 'valibot'
import type { LibraryFolder, LibraryItem } from '../../../common/drive/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { lenient } from '../../../lib/pure/lenient.ts'

type AskLibrary = (query: string) => Promise<unknown>

/**
 * 100 pages of 200 allow 20 000 items; a larger total is refused on the first page.
 */
const pageSize = 200
const lastPage = 100

const integer = v.pipe(v.number(), v.integer())
/**
 * A missing or malformed reference becomes null and doesn't spoil the record.
 */
const folderReference = v.fallback(v.nullable(integer), null)

const pageSchema = v.object({
  items: v.array(v.unknown()),
  total: v.pipe(integer, v.minValue(0), v.maxValue(pageSize * lastPage)),
  page: v.number(),
})

/**
 * Without a proper id, name and size an item is refused, whereas the folder and date have
 * fallbacks.
 */
const itemSchema = v.object({
  id: integer,
  file_name: v.string(),
  size_bytes: integer,
  folder_id: folderReference,
  updated_at: v.fallback(v.string(), ''),
  placement_id: lenient(integer),
})

const foldersSchema = v.object({ folders: v.array(v.unknown()) })
const folderSchema = v.object({ id: integer, name: v.string(), parent_id: folderReference })

/**
 * LIBRARY_CONTRACT stands for an answer that can't be used, LIBRARY_CHANGED for pages that
 * contradict each other.
 */
const unrecognised = (message: string) => new DesktopError('LIBRARY_CONTRACT', message)
const changed = (message: string) => new DesktopError('LIBRARY_CHANGED', message)

/** Pages are counted, not chained, so a change between two of them shows only in the total or as a repeated item. */
export async function readItems(ask: AskLibrary, folderId: number | null): Promise<LibraryItem[]> {
  const inFolder = folderId === null ? '' : `&folder_id=${folderId}`
  const items: LibraryItem[] = []
  let total: number | undefined
  // The total is unknown before the first answer, so one page is read even if the folder is empty.
  for (let page = 1; total === undefined || items.length < total; page++) {
    const answer = await ask(`?scope=library&status=active&page_size=${pageSize}&page=${page}${inFolder}`)
    if (!v.is(pageSchema, answer) || answer.page !== page) throw unrecognised('资源库列表不完整，请刷新。')
    total ??= answer.total
    if (answer.total !== total) throw changed('分页期间资源库发生变化，请刷新。')
    items.push(...answer.items.map(toItem))
    // An empty page would otherwise be followed by the next one again and again while items are
    // missing.
    if (items.length < total && (answer.items.length === 0 || page === lastPage)) {
      throw unrecognised('资源库分页未完成。')
    }
  }
  // An asset may be listed once for each placement, so the placement id tells items apart where
  // there is one. Asset 1 with placement 8 and asset 1 without give the keys 8 and 1, which are no
  // repetition.
  const keys = new Set(items.map(({ id, placementId }) => placementId ?? id))
  // The last page can bring more items than the total, so the count is compared as well as the
  // keys.
  if (items.length !== total || keys.size !== total) throw changed('资源库分页有重复或缺项，请刷新。')
  return items
}

export async function readFolders(ask: AskLibrary): Promise<LibraryFolder[]> {
  const answer = await ask('/folders?scope=library&status=active&flat=1')
  if (!v.is(foldersSchema, answer)) throw unrecognised('目录列表无法识别。')
  return answer.folders.map(toFolder)
}

function toItem(record: unknown): LibraryItem {
  const { success, output } = v.safeParse(itemSchema, record)
  if (!success) throw unrecognised('资源格式无法识别。')
  const { id, file_name: name, size_bytes: size, folder_id: folderId, updated_at: updatedAt, placement_id } = output
  // Spreading false adds nothing, so an item without a placement has no such key at all.
  return { id, name, size, folderId, updatedAt, ...(placement_id !== undefined && { placementId: placement_id }) }
}

function toFolder(record: unknown): LibraryFolder {
  const { success, output } = v.safeParse(folderSchema, record)
  if (!success) throw unrecognised('目录信息无效。')
  return { id: output.id, name: output.name, parentId: output.parent_id }
}
