import type { MeasuredRow, ReadingPosition } from '../../../common/collaboration/index.ts'
import { Store } from '../../base/index.ts'
import { type ListedRow, messageLayoutVersion, offsetIndexAt, rowOffsets, successorOf } from './row-heights.ts'

const drawAllUpTo = 60
const rowsAbove = 8
const rowsBelow = 10
const persistAfterMs = 150

export interface VirtualRowsDependencies {
  reading: ReadingPosition | undefined
  /** Shared with the conversation, which also sets it. */
  follower: { following: boolean }
  onReading: (position: ReadingPosition) => void
}

interface Anchor {
  id: string
  /** How far the view's top lies in that row. */
  offset: number
  /** Where the row ended in the scrolled content, if it was drawn. Unlike `offset`, it stays true while the user scrolls. */
  bottom?: number
}

/** Which rows of a long list are drawn, and keeping the reader's place while rows come, go and change their height. */
export class VirtualRows extends Store<{ draws: number }> {
  private readonly heights: Map<string, MeasuredRow>
  private anchor: Anchor | undefined
  private messages: ListedRow[] = []
  private drawn = ''
  private size: { width: number; height: number }
  private position: ReadingPosition | undefined
  private cancelPersist: (() => void) | undefined

  constructor(private readonly dependencies: VirtualRowsDependencies) {
    super({ draws: 0 })
    const { heights, anchor, width = 0 } = dependencies.reading ?? {}
    this.heights = new Map(Object.entries(heights ?? {}))
    this.anchor = anchor
    this.size = { width, height: 800 }
  }

  protected override onStart(): void {
    this.endWithView(() => this.persist())
  }

  /** The rows to draw, and the room to keep above and below them. */
  band(messages: ListedRow[], targetId?: string) {
    const offsets = rowOffsets(messages, this.heights, this.size.width)
    const top = this.focusTop(messages, offsets, targetId)
    const isShort = messages.length <= drawAllUpTo
    const start = isShort ? 0 : Math.max(0, offsetIndexAt(offsets, top) - rowsAbove)
    const end = isShort
      ? messages.length
      : Math.min(messages.length, offsetIndexAt(offsets, top + this.size.height) + rowsBelow)
    return { start, end, above: offsets[start] ?? 0, below: (offsets.at(-1) ?? 0) - (offsets[end] ?? 0) }
  }

  /** After each drawing and each change of a size. */
  settle(
    viewport: HTMLElement,
    list: HTMLElement,
    messages: ListedRow[],
    targetId?: string,
    targetOffset?: number,
  ): void {
    if (viewport.clientHeight === 0) {
      // A hidden list loses its scroll position, so it is put back by the anchor's offset.
      if (this.anchor) this.anchor = { id: this.anchor.id, offset: this.anchor.offset }
      return
    }
    const anchorId = this.anchor && successorOf(this.anchor.id, this.messages, messages)
    if (anchorId !== this.anchor?.id)
      this.anchor = anchorId ? { id: anchorId, offset: this.anchor?.offset ?? 0 } : undefined
    this.messages = messages
    this.size = { width: viewport.clientWidth, height: viewport.clientHeight }
    const rows = measureRows(viewport, list)
    this.remember(rows)
    this.keepPlace(viewport, rows, targetId, targetOffset)
    this.drawn = String([rows[0]?.id, rows.at(-1)?.id])
    this.notePlace(viewport, list, rows)
  }

  noteScroll(viewport: HTMLElement, list: HTMLElement): void {
    if (viewport.clientHeight === 0) return
    const rows = measureRows(viewport, list)
    // A picture may have arrived in this very frame, and its change of size is reported only after the scroll.
    this.makeUpForShift(viewport, rows)
    this.notePlace(viewport, list, rows)
  }

  private notePlace(viewport: HTMLElement, list: HTMLElement, rows: Row[]): void {
    const top = viewport.scrollTop
    this.anchor = this.anchorAt(top, rows, contentTop(viewport, list))
    const { start, end } = this.band(this.messages)
    const wanted = String([this.messages[start]?.message_id, this.messages[end - 1]?.message_id])
    if (wanted !== this.drawn) this.set({ draws: this.state.draws + 1 })

    const anchor = this.anchor && { id: this.anchor.id, offset: this.anchor.offset }
    this.position = { top, following: this.dependencies.follower.following, width: this.size.width, anchor }
    this.cancelPersist?.()
    this.cancelPersist = this.timers.after(persistAfterMs, () => this.persist())
  }

  private focusTop(messages: ListedRow[], offsets: number[], targetId: string | undefined): number {
    const indexOf = (id: string | undefined) => messages.findIndex(message => message.message_id === id)
    if (targetId) return (offsets[indexOf(targetId)] ?? 0) - this.size.height / 2
    const { anchor } = this
    const index =
      anchor && !this.dependencies.follower.following ? indexOf(successorOf(anchor.id, this.messages, messages)) : -1
    return index < 0 ? (offsets.at(-1) ?? 0) - this.size.height : (offsets[index] ?? 0) + (anchor?.offset ?? 0)
  }

  private remember(rows: Row[]): void {
    const byId = new Map(this.messages.map(message => [message.message_id, message]))
    for (const { id, top, bottom } of rows) {
      const message = byId.get(id)
      if (!message || bottom <= top) continue
      this.heights.set(id, { height: bottom - top, width: this.size.width, version: messageLayoutVersion(message) })
    }
    for (const id of this.heights.keys()) {
      if (!byId.has(id)) this.heights.delete(id)
    }
  }

  private keepPlace(viewport: HTMLElement, rows: Row[], targetId?: string, targetOffset?: number): void {
    const { anchor, dependencies } = this
    const row = rows.find(({ id }) => id === (targetId ?? anchor?.id))
    if (targetId && row) {
      dependencies.follower.following = false
      viewport.scrollTop = row.top + (targetOffset ?? (row.bottom - row.top - viewport.clientHeight) / 2)
    } else if (dependencies.follower.following || !anchor) viewport.scrollTop = viewport.scrollHeight
    else if (row && anchor.bottom === undefined) viewport.scrollTop = row.top + anchor.offset
    else this.makeUpForShift(viewport, rows)
  }

  /** By the row's bottom: the top row is the one that loses its time line when older messages come. */
  private makeUpForShift(viewport: HTMLElement, rows: Row[]): void {
    const { id, bottom } = this.anchor ?? {}
    const row = rows.find(one => one.id === id)
    if (!row || bottom === undefined || Math.abs(row.bottom - bottom) <= 0.5) return
    // Where the list has become shorter, the browser has already cut the position down to its end.
    const isCut = viewport.scrollTop + viewport.clientHeight >= viewport.scrollHeight - 1
    viewport.scrollTop =
      (isCut ? Math.max(viewport.scrollTop, this.position?.top ?? 0) : viewport.scrollTop) + row.bottom - bottom
  }

  private anchorAt(top: number, rows: Row[], listTop: number): Anchor | undefined {
    const offsets = rowOffsets(this.messages, this.heights, this.size.width)
    const index = offsetIndexAt(offsets, top - listTop)
    const estimatedId = this.messages[index]?.message_id
    const row = rows.find(one => one.top <= top && top < one.bottom) ?? rows.find(({ id }) => id === estimatedId)
    if (row) return { id: row.id, offset: top - row.top, bottom: row.bottom }
    return estimatedId ? { id: estimatedId, offset: top - listTop - (offsets[index] ?? 0) } : undefined
  }

  private persist(): void {
    if (this.position) this.dependencies.onReading({ ...this.position, heights: Object.fromEntries(this.heights) })
  }
}

/** Its place in the scrolled content. */
interface Row {
  id: string
  top: number
  bottom: number
}

function measureRows(viewport: HTMLElement, list: HTMLElement): Row[] {
  const origin = viewport.getBoundingClientRect().top - viewport.scrollTop
  return [...list.querySelectorAll<HTMLElement>(':scope > [data-message-measure]')].map(row => {
    const { top, bottom } = row.getBoundingClientRect()
    return { id: row.dataset.messageMeasure ?? '', top: top - origin, bottom: bottom - origin }
  })
}

function contentTop(viewport: HTMLElement, element: HTMLElement): number {
  return element.getBoundingClientRect().top - viewport.getBoundingClientRect().top + viewport.scrollTop
}
