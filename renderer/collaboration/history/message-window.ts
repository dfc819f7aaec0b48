/*
 * Holds served pages, loose messages and recall times, and derives from them one sorted list
 * without duplicates. Pages enter through `apply`, loose messages through `includeContext`, and
 * recalls through `recall`; each change ends in `rebuild`, which refreshes the list and tells the
 * listener. Paging state is kept beside the list, because it can change while the list stays the
 * same. A snapshot carries the sources and not the list, which `restore` builds again.
 */
import {
  type CollaborationMessage,
  isRecalled,
  type MessagePage,
  type MessageWindowSnapshot,
  messageWindowLimits,
} from '../../../common/collaboration/index.ts'
import { applyRecall, blank, isSameList, mergeMessages } from './merge-messages.ts'

export const chunkSize = 50

/** A bounded run of one conversation's messages. Its methods return the merged list. */
export class MessageWindow {
  /** Pages as they were served, oldest first. */
  private chunks: MessageWindowSnapshot['chunks'] = []
  /** Messages outside the pages: those just sent, and those around a located one. */
  private receipts = new Map<string, CollaborationMessage>()
  /**
   * Kept even for messages that aren't held, so a page that brings one later still shows it blank.
   */
  private recalls = new Map<string, string>()
  /**
   * Derived by `rebuild` alone. Its identity changes only when its contents do.
   */
  private view: CollaborationMessage[] = []
  private onChange: (() => void) | undefined
  private end: Pick<MessageWindowSnapshot, 'covered' | 'hasNewer' | 'catchingUp'> = {
    hasNewer: false,
    catchingUp: false,
  }

  get items(): CollaborationMessage[] {
    return this.view
  }

  get olderCursor(): string | null {
    return this.chunks[0]?.older ?? null
  }

  /** The sequence up to which the newest end is complete. Absent until the first page. */
  get covered(): number | undefined {
    return this.end.covered
  }

  /** The newest messages were dropped to make room for older ones. */
  get hasNewer(): boolean {
    return this.end.hasNewer
  }

  get catchingUp(): boolean {
    return this.end.catchingUp
  }

  /** The time of each recall seen, by the message's id. */
  get tombstones(): ReadonlyMap<string, string> {
    return this.recalls
  }

  /** Marking the last message read would otherwise pass over messages that were never shown. */
  get canMarkLatest(): boolean {
    const { covered, hasNewer, catchingUp } = this.end
    // A sent message can lie beyond the covered part: with 4 last in view and 2 covered, this is
    // false. An empty view counts as 0.
    return !hasNewer && !catchingUp && covered !== undefined && (this.view.at(-1)?.sequence_no ?? 0) <= covered
  }

  /**
   * There is room for one listener, and a second call replaces the first.
   */
  setOnChange(onChange: () => void): void {
    this.onChange = onChange
  }

  apply(page: MessagePage, mode: 'latest' | 'before' | 'after'): CollaborationMessage[] {
    const { items, next_since_sequence: covered, has_more: hasMore = false } = page
    // An empty page still matters when it moves the covered sequence or switches catching up on or
    // off.
    const bringsNothing = items.length === 0 && covered === this.covered && hasMore === this.catchingUp
    if (mode === 'after' && bringsNothing) return this.view
    // Once a page holds a message, its loose copy goes and frees a place among the limited
    // receipts.
    for (const { message_id } of items) this.receipts.delete(message_id)
    const chunk = { items, older: page.older_cursor ?? null }
    if (mode === 'before') this.prepend(chunk)
    else if (mode === 'after') {
      this.append(chunk)
      // `hasNewer` is left as it was: reading forward doesn't by itself prove that dropped pages
      // are back.
      this.end = { ...this.end, covered, catchingUp: hasMore }
    } else {
      // Starts over from this one page, since older pages may not join up with it. Receipts
      // outside it stay.
      this.chunks = [chunk]
      this.end = { covered, hasNewer: false, catchingUp: false }
    }
    return this.rebuild()
  }

  acceptSent(message: CollaborationMessage): CollaborationMessage[] {
    return this.includeContext([message])
  }

  includeContext(messages: CollaborationMessage[]): CollaborationMessage[] {
    for (const message of messages) this.receipts.set(message.message_id, message)
    // Keeps the last ones added. Setting an id again doesn't move it in the Map, so it keeps its
    // old place in the queue.
    this.receipts = new Map([...this.receipts].slice(-messageWindowLimits.receipts))
    return this.rebuild()
  }

  recall(messageId: string, recalledAt: string): CollaborationMessage[] {
    // A repeated recall keeps the known time and doesn't call the listener.
    if (this.recalls.has(messageId)) return this.view
    this.recalls.set(messageId, recalledAt)
    this.chunks = this.chunks.map(chunk => ({ ...chunk, items: applyRecall(chunk.items, messageId, recalledAt) }))
    const receipt = this.receipts.get(messageId)
    if (receipt) this.receipts.set(messageId, blank(receipt, recalledAt))
    return this.rebuild()
  }

  snapshot(): MessageWindowSnapshot {
    const receipts = [...this.receipts.values()]
    // The chunks are shared with the caller. That holds because this class replaces chunk arrays
    // and never edits them in place.
    return { version: 1, chunks: this.chunks, receipts, ...this.end, tombstones: [...this.recalls] }
  }

  restore({
    chunks,
    receipts,
    covered,
    hasNewer,
    catchingUp,
    tombstones,
  }: MessageWindowSnapshot): CollaborationMessage[] {
    this.chunks = chunks
    this.receipts = new Map(receipts.map(message => [message.message_id, message]))
    this.end = { covered, hasNewer, catchingUp }
    this.recalls = new Map(tombstones)
    return this.rebuild()
  }

  private prepend(chunk: MessageWindowSnapshot['chunks'][number]): void {
    const [first, ...rest] = this.chunks
    // An empty older page means that the start was reached, so the oldest chunk loses its cursor.
    // With no chunk there is nothing to mark.
    if (chunk.items.length > 0) this.chunks = [chunk, ...this.chunks]
    else if (first) this.chunks = [{ ...first, older: null }, ...rest]
    if (this.chunks.length <= messageWindowLimits.chunks) return
    // The newest page makes room, as the reader is moving back. `hasNewer` then blocks marking as
    // read until a 'latest' page or a restore resets it.
    this.chunks = this.chunks.slice(0, -1)
    this.end = { ...this.end, hasNewer: true }
  }

  private append(chunk: MessageWindowSnapshot['chunks'][number]): void {
    if (chunk.items.length === 0) return
    const newest = this.chunks.at(-1)
    // Small pages are joined so that short polls don't use up the chunk limit: 30 held and 15 new
    // make one chunk of 45, while 10 more would make 55 and start another. The joined chunk keeps
    // its older cursor. Past the limit, the oldest chunk goes.
    this.chunks =
      newest && newest.items.length + chunk.items.length <= chunkSize
        ? this.chunks.with(-1, { ...newest, items: mergeMessages(newest.items, chunk.items) })
        : [...this.chunks, chunk].slice(-messageWindowLimits.chunks)
  }

  private rebuild(): CollaborationMessage[] {
    const held = [...this.chunks.flatMap(chunk => chunk.items), ...this.receipts.values()]
    // Messages that arrive already recalled leave a tombstone too, so a stale copy can't bring
    // their content back.
    for (const message of held.filter(isRecalled)) this.recalls.set(message.message_id, message.recalled_at ?? '')
    const shown = held.map(message => {
      const recalledAt = this.recalls.get(message.message_id)
      return recalledAt === undefined ? message : blank(message, recalledAt)
    })
    const ids = new Set(shown.map(message => message.message_id))
    // Messages of dropped pages must leave the old view first, or the merge would keep them. Those
    // that stay go in as the base, so unchanged ones keep their objects.
    const staying = this.view.filter(message => ids.has(message.message_id))
    // The inner merge removes duplicates among pages and receipts before the result meets the old
    // view.
    const view = mergeMessages(staying, mergeMessages([], shown))
    if (!isSameList(view, this.view)) this.view = view
    // Called even when the list is the same, because the cursor or the paging state may have
    // changed.
    this.onChange?.()
    return this.view
  }
}
