/*
 * Checks the plain logic behind selecting on the map without drawing anything: reading the
 * selected text, moving by arrow keys, following a drag round a circle, and looking up registered
 * elements. Positions lie between bases, so a range from 2 to 5 covers three letters. Most tables
 * deal with the origin, where positions wrap and direction decides which of two arcs is meant.
 */
import { expect, test } from 'vitest'
import { type ArrowKey, moveSelection } from './arrow-keys.ts'
import { continueCircularDrag, positionOnCircle, startCircularDrag } from './circular-drag.ts'
import { type ElementRange, ElementRegistry } from './element-range.ts'
import { defaultSelection, selectedText } from './map-selection.ts'

// When the end lies behind the start in the selection's direction, the text runs across the
// origin: 8 to 2 in ten letters gives IJ, then AB. An end of 12 wraps to 2 likewise. Equal ends
// select nothing unless the ref is ALL.
test.each([
  [{ start: 2, end: 5 }, 'CDE'],
  [{ start: 5, end: 2, clockwise: false }, 'CDE'],
  [{ start: 8, end: 2 }, 'IJAB'],
  [{ start: 2, end: 8, clockwise: false }, 'IJAB'],
  [{ start: 8, end: 12 }, 'IJAB'],
  [{ start: 4, end: 4 }, ''],
  [{ start: 4, end: 4, ref: 'ALL' }, 'ABCDEFGHIJ'],
])('%j selects "%s"', (selection, text) => {
  expect(selectedText({ ...defaultSelection, ...selection }, 'ABCDEFGHIJ')).toBe(text)
})

// With 100 bases in blocks of 60, up from 0 is -60, which wraps to 40. Position 100 is kept as it
// is, and one step right of it is 1. Without Shift a range of one base yields no move. Down with
// Shift takes 60 to 120, thus 20, and the length from 50 is 70.
test.each<[start: number, end: number, key: ArrowKey, shiftKey: boolean, moved: object | undefined]>([
  [0, 0, 'ArrowUp', false, { start: 40, end: 40 }],
  [0, 0, 'ArrowLeft', false, { start: 99, end: 99 }],
  [99, 99, 'ArrowRight', false, { start: 100, end: 100 }],
  [100, 100, 'ArrowRight', false, { start: 1, end: 1 }],
  [5, 6, 'ArrowLeft', false, undefined],
  [5, 5, 'ArrowLeft', true, { start: 5, end: 4, clockwise: false, length: 1 }],
  [50, 60, 'ArrowDown', true, { start: 50, end: 20, clockwise: true, length: 70 }],
])('from %i-%i, %s with Shift %s', (start, end, key, shiftKey, expected) => {
  const moved = moveSelection({ start, end, clockwise: true }, { key, shiftKey }, { seqLength: 100, bpsPerBlock: 60 })
  // Both sides are wrapped in an object because toMatchObject rejects a bare undefined.
  expect({ moved }).toMatchObject({ moved: expected })
})

test('in a single block, down is one base', () => {
  const sizes = { seqLength: 50, bpsPerBlock: 60 }
  expect(moveSelection(defaultSelection, { key: 'ArrowDown', shiftKey: false }, sizes)?.end).toBe(1)
})

// Screen y grows downward, so -1 is the top. With 40 at the top, three quarters of a turn gives 40
// + 75 = 115, which wraps to 15.
test.each([
  [{ x: 0, y: -1 }, 0, 0],
  [{ x: 1, y: 0 }, 0, 25],
  [{ x: -1, y: 0 }, 0, 75],
  [{ x: -1, y: 0 }, 40, 15],
])('the pointer at %j with %i at the top is over %i', (pointer, centralIndex, position) => {
  expect(positionOnCircle(pointer, centralIndex, 100)).toBe(position)
})

// The distance travelled decides the direction, not the shorter arc: 10, 40, 80 is 70 bases
// forward, though 30 backward would also get there. The full turn adds up to 40 + 48 + 5 + 9 = 102
// of 100 bases, so the range closes at its start.
test.each([
  ['forward past the half', [10, 40, 80], { end: 80, clockwise: true }],
  ['backward across the origin', [10, 2, 98, 80], { end: 80, clockwise: false }],
  ['forward across the origin', [90, 98, 3, 10], { end: 10, clockwise: true }],
  ['back past its anchor', [10, 30, 12, 5], { end: 5, clockwise: false }],
  ['a full turn', [10, 50, 98, 3, 12], { end: 10, clockwise: true }],
  ['from position 0', [0, 20, 30], { end: 0, clockwise: true }],
])('a drag round the circle: %s', (_, [start = 0, ...moves], range) => {
  const pressed = startCircularDrag({ start, end: start, clockwise: true })
  const drag = moves.reduce((before, position) => continueCircularDrag(before, position, 100), pressed)
  expect(drag.range).toEqual({ start, ...range })
})

test('an element stays registered while any part of it is drawn, and the circular map has the say', () => {
  const registry = new ElementRegistry()
  const linear: ElementRange = { ref: 'gene', type: 'ANNOTATION', viewer: 'LINEAR', start: 0, end: 9 }
  const circular = { ...linear, viewer: 'CIRCULAR' } as const
  const nextBlock = { ...linear }
  for (const range of [linear, circular, nextBlock]) registry.add(range)

  // The lookup compares by identity, since nextBlock equals linear in content. After the circular
  // range goes, the linear one added last answers first.
  const found = [circular, nextBlock, linear].map(withdrawn => {
    const before = registry.find('gene')
    registry.remove(withdrawn)
    return before === withdrawn
  })
  expect(found).toEqual([true, true, true])
  expect(registry.find('gene')).toBeUndefined()
})
