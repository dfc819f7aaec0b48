/*
 * Lets the image preview page beyond the files already listed, in both directions. It takes the
 * list's query, rows and cursors once and then keeps its own place, reading each further page from
 * the service.
 */
import type { ConversationRef } from '../../../../common/account/index.ts'
import type { GallerySource } from '../../gallery/gallery-source.ts'
import { nextCursor } from '../../service/requests.ts'
import { type ConversationToolEntry, readToolPage } from '../../service/tool-pages.ts'
import { fileFromToolEntry } from './tool-entries.ts'
import type { ToolResults } from './tool-result-store.ts'

const resumedText = '要浏览更近的图片，请关闭预览并刷新文件列表。'

/**
 * The list runs from new to old and the gallery from old to new, so each page is turned round.
 */
const filesOf = (entries: ConversationToolEntry[]) =>
  entries
    .filter(entry => entry.available)
    .map(fileFromToolEntry)
    .reverse()

/** Pages on from the rows that the list of files holds now, and leaves that list as it is. */
export function filesGallerySource(
  conversation: ConversationRef,
  { query, rows, cursors, olderCursor }: Pick<ToolResults, 'query' | 'rows' | 'cursors' | 'olderCursor'>,
): GallerySource {
  const firstCursor = rows[0]?.pageCursor ?? null
  // With cursors [null, 'a', 'b'] and a first row from page 'a', this is 0: one newer page is
  // left, read with null. Rows that begin at the first page give -1, so none is left.
  let newerIndex = cursors.indexOf(firstCursor) - 1
  let older = olderCursor

  const read = (cursor: string | null | undefined, signal: AbortSignal) =>
    readToolPage(conversation, 'files', { query, cursor }, signal).catch(error => {
      throw signal.aborted ? new Error('已取消') : error
    })

  async function loadNewer(signal: AbortSignal) {
    const page = await read(cursors[newerIndex], signal)
    // Moves on only after a successful read, so a retry asks for the same page.
    newerIndex--
    const more = newerIndex >= 0
    // If the first cursor isn't null, the list itself began part of the way down. Newer files
    // exist that these cursors can't reach, and the text says how to get to them.
    return { items: filesOf(page.items), more, blocked: !more && cursors[0] ? resumedText : undefined }
  }

  async function loadOlder(signal: AbortSignal) {
    const page = await read(older, signal)
    // A page that names its own cursor as the next would be loaded again without end. `older` is
    // left unchanged when this throws.
    if (page.has_more && page.next_cursor === older) throw new Error('图片分页没有前进，请重试。')
    older = nextCursor(page)
    return { items: filesOf(page.items), more: older !== undefined }
  }

  return {
    scope: `${conversation.kind}:${conversation.id}:files:${query}`,
    items: filesOf(rows.map(row => row.entry)),
    before: older !== undefined,
    after: newerIndex >= 0,
    afterBlocked: firstCursor && newerIndex < 0 ? resumedText : undefined,
    load: (direction, signal) => (direction === 'after' ? loadNewer(signal) : loadOlder(signal)),
  }
}
