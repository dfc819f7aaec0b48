/*
 * Resolves mouse events against a registry of drawn elements and turns them into selections. A
 * mousedown selects an element whole, or plants an anchor on a line or on the circle; later moves
 * extend from that anchor until `endDrag` or the next press clears it. Layout numbers, the current
 * selection and both setters are read from `dependencies` at each event. New ranges pass through
 * `select`, which adds the length and drops repeats.
 */
import type { MouseEvent } from 'react'
import type { CentralIndex } from '../contexts.ts'
import type { Point } from '../layout/size.ts'
import { type CircularDrag, continueCircularDrag, positionOnCircle, startCircularDrag } from './circular-drag.ts'
import { type ElementRange, ElementRegistry, type SelectionOperations } from './element-range.ts'
import { type MapSelection, selectionOfElement, withLength } from './map-selection.ts'

export interface SelectionHandlerDependencies {
  seqLength: number
  bpsPerBlock: number
  center: Point
  yDiff: number
  centralIndex: number
  selection: MapSelection
  setCentralIndex: CentralIndex['setCentralIndex']
  setSelection: (selection: MapSelection) => void
}

const doubleClickMs = 300

/** Turns presses and drags on either map into selections. */
export class SelectionHandler implements SelectionOperations {
  private readonly registry = new ElementRegistry()
  // A drag keeps its own anchor: a caller that holds the selection may not take over the caret of the press.
  private linearAnchor?: number
  /**
   * Being set is what marks a drag on the circle as under way.
   */
  private circularDrag?: CircularDrag
  /**
   * Shares its clock with the events' `timeStamp`, so the two can be subtracted.
   */
  private lastClick = performance.now()
  private lastEvent?: Event

  /** The viewer replaces `dependencies` whenever it is drawn. */
  constructor(public dependencies: SelectionHandlerDependencies) {}

  readonly inputRef = (range: ElementRange): void => this.registry.add(range)

  readonly onUnmount = (range: ElementRange): void => this.registry.remove(range)

  readonly endDrag = (): void => {
    this.linearAnchor = undefined
    this.circularDrag = undefined
  }

  readonly handleMouseEvent = (event: MouseEvent): void => {
    // An event on a map arrives from the map and again from the router.
    if (event.nativeEvent === this.lastEvent) return
    this.lastEvent = event.nativeEvent

    // `currentTarget` is the map that listens, while `target` below is the shape under the
    // pointer. A press on a shape that isn't registered falls back to the map itself.
    const surface = this.registry.find(event.currentTarget.id)
    if (event.type === 'mousedown') {
      const pressed = event.target instanceof Element ? this.registry.find(event.target.id) : undefined
      this.press(event, pressed ?? surface)
    } else if (surface?.viewer === 'LINEAR') this.dragOverBlock(event, surface)
    else if (surface && event.type === 'mousemove') this.dragOverCircle(event)
  }

  private press(event: MouseEvent, range: ElementRange | undefined): void {
    if (!range) return
    // Clears the old anchor first, so moves after a press on an element don't stretch an earlier
    // drag.
    this.endDrag()
    if (range.type !== 'SEQ') this.pressElement(event, range)
    else if (range.viewer === 'LINEAR') this.pressBlock(event, range)
    else this.pressCircle(event)
  }

  private pressElement({ timeStamp }: MouseEvent, range: ElementRange): void {
    // A press on the circular map brings the linear map to the element; on the linear map it is
    // already in view.
    if (range.viewer !== 'LINEAR') this.dependencies.setCentralIndex('LINEAR', range.start)
    const doubleClick = timeStamp - this.lastClick < doubleClickMs
    // The first press on an amino acid selects it alone, and a second within 300 ms selects its
    // whole translation.
    this.select(selectionOfElement(doubleClick && range.parent ? range.parent : range))
    this.lastClick = timeStamp
  }

  private pressBlock(event: MouseEvent, block: ElementRange): void {
    const current = this.dependencies.selection
    const end = this.positionInBlock(event, block)
    // With Shift the old start stays the anchor: from 20, a press at 12 gives start 20, end 12,
    // counterclockwise, length 8.
    this.linearAnchor = event.shiftKey ? current.start : end
    this.select({ start: this.linearAnchor, end, clockwise: end >= current.start, name: '', type: '' })
  }

  private dragOverBlock(event: MouseEvent, block: ElementRange): void {
    const start = this.linearAnchor
    // Compared with `undefined` because 0 is a valid anchor.
    if (start === undefined) return
    const end = this.positionInBlock(event, block)
    // Direction follows plain order, so a drag over lines doesn't run across the origin.
    this.select({ start, end, clockwise: end >= start, name: '', type: '' })
  }

  private pressCircle(event: MouseEvent): void {
    const { selection: current, setCentralIndex } = this.dependencies
    const end = this.positionOnCircle(event)
    const range = { start: event.shiftKey ? current.start : end, end, clockwise: current.clockwise }
    this.circularDrag = startCircularDrag(range)
    setCentralIndex('LINEAR', range.start)
    this.select({ ...range, name: '', type: 'SEQ' })
  }

  private dragOverCircle(event: MouseEvent): void {
    if (!this.circularDrag) return
    const drag = continueCircularDrag(this.circularDrag, this.positionOnCircle(event), this.dependencies.seqLength)
    // The same object back means the pointer has not reached a new base.
    if (drag === this.circularDrag) return
    this.circularDrag = drag
    this.select({ ...drag.range, name: '', type: 'SEQ' })
  }

  private positionInBlock({ currentTarget, clientX }: MouseEvent, block: ElementRange): number {
    const { left, width } = currentTarget.getBoundingClientRect()
    const offset = Math.round(((clientX - left) / width) * this.dependencies.bpsPerBlock)
    // In a block 500 px wide with 50 bases a line, starting at 100, a pointer 123 px in rounds to
    // 12 and gives 112. The cap at `block.end` matters on a short last line, where the pointer can
    // be past the letters.
    return Math.min(block.start + Math.max(offset, 0), block.end)
  }

  private positionOnCircle({ currentTarget, clientX, clientY }: MouseEvent): number {
    const { center, yDiff, centralIndex, seqLength } = this.dependencies
    const { left, top } = currentTarget.getBoundingClientRect()
    // Moves the pointer from page coordinates to ones relative to the circle's centre, as
    // `positionOnCircle` expects.
    const pointer = { x: clientX - left - center.x, y: clientY - top - center.y - yDiff }
    return positionOnCircle(pointer, centralIndex, seqLength)
  }

  /** A drag that rests on one position reports nothing; an element is reported at every press. */
  private select(next: Omit<MapSelection, 'length'>): void {
    const { selection: current, setSelection, seqLength } = this.dependencies
    // `ref` is compared too, so a plain caret at the bounds of a selected element still counts as
    // a change.
    const unchanged = next.start === current.start && next.end === current.end && next.ref === current.ref
    if (unchanged && ['SEQ', 'AMINOACID', ''].includes(next.type)) return
    setSelection(withLength(next, seqLength))
  }
}
