/*
 * Works out which stretches of a block the selection shades and at which positions its edges are
 * drawn.
 */
import { type DirectedRange, selectedRanges } from '../../selection/map-selection.ts'
import type { BlockFrame, Span } from '../block-frame.ts'

type Selection = DirectedRange & { ref?: string }

export function shadedSpans(selection: Selection, frame: BlockFrame): Span[] {
  return selectedRanges(selection, frame.seqLength)
    .map(({ start, end }) => frame.findXAndWidth(start, end))
    .filter(({ width }) => width > 0)
}

/** An edge on the border of two blocks is drawn in the one that holds the selected bases; a caret, in the later one. */
export function edgePositions({ start, end, clockwise, ref }: Selection, frame: BlockFrame): number[] {
  const { firstBase, lastBase, seqLength } = frame
  // A selection of everything has no ends to mark.
  if (ref === 'ALL' || (start === 0 && end === seqLength - 1)) return []
  const opensHere = (position: number) => firstBase <= position && position < lastBase
  const closesHere = (position: number) => firstBase < position && position <= lastBase

  if (start === end) {
    // No block opens at the sequence's end, so a caret there goes to the last block, which closes
    // on it.
    const isHere = start === seqLength ? closesHere(start) : opensHere(start)
    return isHere ? [start] : []
  }
  // A counterclockwise selection runs from its end to its start: 10 to 50 that way opens at 50,
  // passes the origin and closes at 10.
  const [opening, lastEdge] = clockwise ? [start, end] : [end, start]
  const closing = lastEdge > seqLength ? lastEdge - seqLength : lastEdge
  const positions: number[] = []
  if (opensHere(opening)) positions.push(opening)
  if (closesHere(closing)) positions.push(closing)
  return positions
}
