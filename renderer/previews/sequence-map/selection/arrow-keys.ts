/*
 * Works out the selection that follows an arrow key: left and right move by one base, up and down
 * by a line.
 */
import { type DirectedRange, type MapSelection, withLength } from './map-selection.ts'

const arrows = {
  ArrowLeft: { sign: -1, vertical: false },
  ArrowRight: { sign: 1, vertical: false },
  ArrowUp: { sign: -1, vertical: true },
  ArrowDown: { sign: 1, vertical: true },
}

export type ArrowKey = keyof typeof arrows

export function isArrowKey(key: string): key is ArrowKey {
  // `Object.hasOwn` keeps out inherited names such as "toString".
  return Object.hasOwn(arrows, key)
}

/** Moves the caret, or with Shift the selection's end. Returns nothing when the selection stays. */
export function moveSelection(
  current: DirectedRange,
  { key, shiftKey }: { key: ArrowKey; shiftKey: boolean },
  { seqLength, bpsPerBlock }: { seqLength: number; bpsPerBlock: number },
): MapSelection | undefined {
  const { sign, vertical } = arrows[key]
  const line = bpsPerBlock || 1
  // A sequence no longer than one line moves by a single base even on up and down.
  const end = ontoSequence(current.end + sign * (vertical && seqLength > line ? line : 1), seqLength)

  if (shiftKey) {
    // An empty selection takes its direction from the key; a longer one keeps the direction it
    // has.
    const clockwise = current.start === current.end ? sign > 0 : current.clockwise
    return withLength({ start: current.start, end, clockwise, type: 'SEQ' }, seqLength)
  }
  return end === current.start ? undefined : { start: end, end, clockwise: true, length: 0, type: 'SEQ' }
}

/** Both 0 and the sequence's length are places for a caret. */
function ontoSequence(position: number, seqLength: number): number {
  // In 100 bases, -1 becomes 99 and 101 becomes 1.
  if (position < 0) return position + seqLength
  return position > seqLength ? position - seqLength : position
}
