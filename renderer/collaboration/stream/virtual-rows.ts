import type { MeasuredRow, ReadingPosition } from '../../../common/collaboration/index.ts'
import { Store } from '../../base/index.ts'
import { type ListedRow, messageLayoutVersion, offsetIndexAt, rowOffsets, successorOf } from './row-heights.ts'

const drawAllUpTo = 60
const rowsAbove = 8
const rowsBelow = 10
const persistAfterMs = 150
/** A bubble's last line with the padding below it. */
const lastLinePx = 28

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
}

/** Which rows of a long list are drawn, and keeping the reader's place while rows come, go and change their height. */
export class VirtualRows extends Store<{ draws: number }> {
  private readonly heights: Map<string, MeasuredRow>
  private anchor: Anchor | undefined
  /** The row being read, where it was last. Its end tells how far the content has moved, also while the user scrolls. */
  private held: Row | undefined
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
      // A hidden list loses its scroll position, so it is put back by the anchor.
      this.held = undefined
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
    // A picture may have arrived in this very frame, and its change of size is reported only after the scroll.
    this.notePlace(viewport, list, this.measureInPlace(viewport, list))
    // Until the next paint the reader sees the rows as they were before the scroll.
    this.timers.after(0, () => {
      this.held = rowBeingRead(viewport, this.measureInPlace(viewport, list))
    })
  }

  private measureInPlace(viewport: HTMLElement, list: HTMLElement): Row[] {
    const rows = measureRows(viewport, list)
    this.makeUpForShift(viewport, rows)
    return rows
  }

  private notePlace(viewport: HTMLElement, list: HTMLElement, rows: Row[]): void {
    const top = viewport.scrollTop
    this.anchor = this.anchorAt(top, rows, contentTop(viewport, list))
    const { start, end } = this.band(this.messages)
    const wanted = String([this.messages[start]?.message_id, this.messages[end - 1]?.message_id])
    if (wanted !== this.drawn) this.set({ draws: this.state.draws + 1 })

    const { anchor, size, dependencies } = this
    this.position = { top, following: dependencies.follower.following, width: size.width, anchor }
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
    const rowOf = (id: string | undefined) => rows.find(row => row.id === id)
    const target = rowOf(targetId)
    const top = rowOf(anchor?.id)
    if (!target && !dependencies.follower.following && rowOf(this.held?.id)) {
      this.makeUpForShift(viewport, rows)
      return
    }
    if (target) {
      dependencies.follower.following = false
      viewport.scrollTop = target.top + (targetOffset ?? (target.bottom - target.top - viewport.clientHeight) / 2)
    } else if (dependencies.follower.following || !anchor) viewport.scrollTop = viewport.scrollHeight
    else if (top) viewport.scrollTop = top.top + anchor.offset
    this.held = rowBeingRead(viewport, rows)
  }

  /**
   * By the end of the row being read: a picture above it may take another height than was kept for it, and the first
   * row loses its time line when older messages come.
   */
  private makeUpForShift(viewport: HTMLElement, rows: Row[]): void {
    const { held, position } = this
    const row = rows.find(({ id }) => id === held?.id)
    if (!held || !row) return
    this.held = row
    const shift = row.bottom - held.bottom
    if (Math.abs(shift) <= 0.5) return
    // Where the list has become shorter, the browser has already cut the position down to its end.
    const isCut = viewport.scrollTop + viewport.clientHeight >= viewport.scrollHeight - 1
    viewport.scrollTop = (isCut ? Math.max(viewport.scrollTop, position?.top ?? 0) : viewport.scrollTop) + shift
  }

  private anchorAt(top: number, rows: Row[], listTop: number): Anchor | undefined {
    const offsets = rowOffsets(this.messages, this.heights, this.size.width)
    const index = offsetIndexAt(offsets, top - listTop)
    const estimatedId = this.messages[index]?.message_id
    const row = rows.find(one => one.top <= top && top < one.bottom) ?? rows.find(({ id }) => id === estimatedId)
    if (row) return { id: row.id, offset: top - row.top }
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

/** The first whose last line is in view. */
function rowBeingRead({ scrollTop }: HTMLElement, rows: Row[]): Row | undefined {
  return rows.find(({ bottom }) => bottom > scrollTop + lastLinePx)
}

function contentTop(viewport: HTMLElement, element: HTMLElement): number {
  return element.getBoundingClientRect().top - viewport.getBoundingClientRect().top + viewport.scrollTop
}
