import type { Point } from '../layout/size.ts'
import { type DirectedRange, selectionLength } from './map-selection.ts'

/** Two points on a circle bound two arcs, so a drag has to remember which way round it came. */
export interface CircularDrag {
  range: DirectedRange
  previousBase: number
  /** The distance travelled since the press, in the selection's direction. */
  fullSelectionLength: number
}

/** @param pointer relative to the circle's centre */
export function positionOnCircle(pointer: Point, centralIndex: number, seqLength: number): number {
  const turn = (Math.atan2(pointer.x, -pointer.y) / (2 * Math.PI) + 1) % 1
  const position = Math.round(turn * seqLength) + centralIndex
  return position > seqLength ? position - seqLength : position
}

export function startCircularDrag(range: DirectedRange): CircularDrag {
  return { range, previousBase: range.start, fullSelectionLength: 0 }
}

/** Returns the same drag for a move that changes nothing. Position 0 counts as none. */
export function continueCircularDrag(drag: CircularDrag, position: number, seqLength: number): CircularDrag {
  const { range, previousBase } = drag
  if (position === 0 || previousBase === 0 || position === previousBase) return drag

  const jump = Math.abs(previousBase - position)
  const crossedOrigin = jump > 0.9 * seqLength
  const forward = crossedOrigin ? position < previousBase : position > previousBase
  const step = crossedOrigin ? seqLength - jump : jump
  const growing = forward === range.clockwise
  let travelled = drag.fullSelectionLength + (growing ? step : -step)

  let { clockwise } = range
  const nearAnchor = travelled < 0.01 * seqLength
  if (nearAnchor) {
    const lengthAhead = selectionLength({ start: range.start, end: position, clockwise: forward }, seqLength)
    if (travelled < 0) travelled = lengthAhead
    clockwise = lengthAhead > travelled ? !forward : forward
  }

  const end = growing && travelled >= seqLength ? range.start : position
  return { range: { start: range.start, end, clockwise }, previousBase: position, fullSelectionLength: travelled }
}
