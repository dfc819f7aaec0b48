/*
 * Checks the layout helpers that need no rendering: stacking, splitting into blocks, colours and
 * deep equality. Ranges are written as text such as "90-10", which the fixture turns into
 * elements, and a range whose end comes before its start wraps past the end of the sequence.
 */
import { expect, test } from 'vitest'
import { elementsOf, textOfRanges } from '../map-element.fixture.ts'
import { deepEqual } from './deep-equal.ts'
import { borderColorByIndex, colorByIndex, elementBorderColor } from './palette.ts'
import { shadeColor } from './shade-color.ts'
import { splitElementsIntoBlocks, splitRowsIntoBlocks } from './split-into-blocks.ts'
import { stackElements } from './stack-elements.ts'

// Ranges that only touch, such as 0-10 and 10-20, share a row. 5-5 covers the whole circle and so
// needs a row of its own.
test.each([
  ['10-20 5-15 0-10', ['0-10 10-20', '5-15']],
  ['20-80 90-10', ['20-80 90-10']],
  ['5-80 90-10', ['5-80', '90-10']],
  ['90-10 95-99', ['90-10', '95-99']],
  ['0-2 5-5 50-60', ['0-2 50-60', '5-5']],
])('%s is stacked without overlaps', (ranges, rows) => {
  expect(stackElements(elementsOf(ranges), 100).map(textOfRanges)).toEqual(rows)
})

// The two counts differ where a wrapping range ends on a block's edge. For 25-10 the rows stop at
// base 9, in the first block, while the flat list also touches base 10, in the second.
test.each([
  { range: '5-25', stacked: [1, 1, 1], flat: [1, 1, 1] },
  { range: '10-20', stacked: [0, 1, 0], flat: [0, 1, 0] },
  { range: '25-5', stacked: [1, 0, 1], flat: [1, 0, 1] },
  { range: '25-10', stacked: [1, 0, 1], flat: [1, 1, 1] },
  { range: '20-0', stacked: [0, 0, 1], flat: [1, 0, 1] },
  { range: '18-12', stacked: [1, 2, 1], flat: [1, 2, 1] },
  { range: '15-15', stacked: [1, 2, 1], flat: [1, 2, 1] },
  { range: '0-0', stacked: [1, 1, 1], flat: [2, 1, 1] },
  { range: '30-30', stacked: [1, 1, 1], flat: [1, 1, 1] },
])('how often three blocks of ten list $range', ({ range, stacked, flat }) => {
  expect(splitRowsIntoBlocks([elementsOf(range)], 10, 3).map(rows => rows.flat().length)).toEqual(stacked)
  expect(splitElementsIntoBlocks(elementsOf(range), 10, 3).map(elements => elements.length)).toEqual(flat)
})

test('a block drops the rows that are empty there', () => {
  const blocks = splitRowsIntoBlocks([elementsOf('0-5'), elementsOf('2-15')], 10, 2)
  expect(blocks.map(rows => rows.map(textOfRanges))).toEqual([['0-5', '2-15'], ['2-15']])
})

// Lookup in the palette is case-sensitive, so the lower-case #9deaed is shaded instead of getting
// its listed border. Names such as red can't be read and come back unchanged.
test.each([
  ['#8FDE8C', '#5CA35A'],
  ['#9deaed', '#6fa5a8'],
  ['#45a79d', '#31766f'],
  ['#abc', '#788490'],
  ['rgb(255, 0, 0)', 'rgb(180,0,0)'],
  ['rgba(255, 0, 0, 0.25)', 'rgba(180,0,0,0.25)'],
  ['red', 'red'],
  ['rebeccapurple', 'rebeccapurple'],
  [undefined, 'gray'],
])('the border of %s is %s', (color, border) => expect(elementBorderColor(color)).toBe(border))

test('the palette begins again after twelve colours', () => {
  expect(colorByIndex(12)).toBe('#9DEAED')
  expect(borderColorByIndex(13)).toBe('#5CA35A')
})

test.each<[Parameters<typeof shadeColor>, string | undefined]>([
  [[0.5, '#000', undefined, true], '#808080'],
  [[0, '#ff000080', 'c'], 'rgba(255,0,0,0.502)'],
  [[0.5, '#00000000', 'rgba(100, 0, 0, 1)', true], 'rgba(50,0,0,0.5)'],
  [[2, '#000'], undefined],
  [[0.5, '#12345'], undefined],
])('shading %j', (given, shaded) => expect(shadeColor(...given)).toBe(shaded))

// Both objects in the third case have one key, and its value reads as undefined on either side, so
// only the check for own keys tells them apart.
test.each([
  [[{ a: [1] }], [{ a: [1] }], true],
  [{ a: 1 }, { a: 1, b: 2 }, false],
  [{ a: undefined }, { b: undefined }, false],
  [null, {}, false],
])('%j and %j are equal: %s', (a, b, equal) => expect(deepEqual(a, b)).toBe(equal))
