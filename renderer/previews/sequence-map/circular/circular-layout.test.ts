/*
 * Checks the circular map's layout by its numbers, without rendering anything. Most positions are
 * easy to follow on the default circle of 1000 bases: 0 is at the top, 250 at the right, 500 at
 * the bottom and 750 at the left. Labels pass through up to three steps: names are first divided
 * between arcs and the outside, those outside are then placed or gathered into a count, and a
 * count's box lists the names behind it.
 */
import { describe, expect, test } from 'vitest'
import { anElement } from '../map-element.fixture.ts'
import { Circle } from './circle.ts'
import {
  arrangeAnnotations,
  centralIndexAfterWheel,
  circularTicks,
  placeTitle,
  selectionSector,
  showsSearchResults,
} from './circular-layout.ts'
import { layOutGroupBox } from './labels/group-box.ts'
import { groupOverlappingLabels, type OuterLabel } from './labels/label-groups.ts'

const size = { width: 800, height: 600 }
/**
 * The circle spans 200 to 600 across and 100 to 500 down.
 */
const aCircle = (seqLength = 1000, centralIndex = 0) => new Circle({ x: 400, y: 300 }, 200, seqLength, centralIndex)
/**
 * Within 0.05 of the value.
 */
const near = (value: number) => expect.closeTo(value, 1)

test.each([
  [1000, [1, 170, 340, 510, 680, 850]],
  [100, [1, 20, 40, 60, 80]],
  [30, [1, 10, 20]],
  [1, [1]],
])('%i bases have the ticks %j', (seqLength, ticks) => expect(circularTicks(seqLength)).toEqual(ticks))

test('the wheel turns by at least one base, and across the origin', () => {
  // A delta of 100 turns 1000 bases by 20, and one of 1 still by a whole base. Going back from 0
  // goes on from the end, and a delta of 0 counts as a step back.
  expect([100, 1, -1, 0, -100].map(delta => centralIndexAfterWheel(0, delta, 1000))).toEqual([20, 1, 999, 999, 980])
})

test('a long sequence shows search results only while they are few', () => {
  const shown = [showsSearchResults(20, 1000), showsSearchResults(21, 1000), showsSearchResults(99, 250)]
  expect(shown).toEqual([true, false, true])
})

// The arrow head takes 1000 * 14 / (8 * 200) = 8.75 bases. In the last case 504 bases are more
// than half the circle, but the 495.25 left without the head aren't, so the large-arc flag is 0.
test.each([
  [{ length: 250 }, 'M 500 300 A 100 100 0 0 0 400 200 L 400 100 A 200 200 0 0 1 600 300 Z'],
  [{ length: -750 }, 'M 500 300 A 100 100 0 1 1 400 200 L 400 100 A 200 200 0 1 0 600 300 Z'],
  [{ length: 250, arrow: 1 }, 'M 500 295 A 100 100 0 0 0 400 200 L 400 100 A 200 200 0 0 1 600 289 L 550 300 Z'],
  [{ length: 504, arrow: -1 }, 'M 397 400 A 100 100 0 0 0 405 200 L 400 150 L 411 100 A 200 200 0 0 1 395 500 Z'],
])('the sector %j', (arc, outline) => {
  const drawn = aCircle().genArc({ innerRadius: 100, outerRadius: 200, ...arc })
  expect(drawn.replace(/[\d.]+/g, number => String(Math.round(Number(number))))).toBe(outline)
})

// Counter-clockwise from 10 to 20 is the long way round, hence -990. Clockwise from 200 to 10
// crosses the origin of 250 bases and takes 60. A whole circle stops at 999.9, as an arc whose
// ends meet isn't drawn.
test.each([
  [{ start: 10, end: 20, clockwise: false }, 1000, 4, { length: -990, innerRadius: 158, outerRadius: 214 }],
  [{ start: 200, end: 10, clockwise: true }, 250, 4, { length: 60, outerRadius: 245 }],
  [{ start: 0, end: 1000, clockwise: true }, 1000, 4, { length: 999.9 }],
  [{ start: 5, end: 5, clockwise: true }, 1000, 20, { length: 0, innerRadius: 0, outerRadius: 200 }],
])('the selection %j', (selection, seqLength, totalRows, sector) => {
  expect(selectionSector(selection, aCircle(seqLength), totalRows)).toMatchObject(sector)
})

// The 31 letters break after 30, and their two lines move below the circle, whose lowest point is
// at 500.
test.each([
  ['', { lines: [], lengthY: 301.5 }],
  ['pUC19', { y: 300, lengthY: 314 }],
  ['n'.repeat(31), { lines: ['n'.repeat(30), 'n'], y: 546, lengthY: 585 }],
])('the title "%s"', (name, place) => expect(placeTitle(name, aCircle(), 4, size, 0)).toMatchObject(place))

test('a name goes along its arc where it fits, and outside in the order of the circle where not', () => {
  const name = 'n'.repeat(40)
  // The first arc covers 300 bases and has room for three letters. The others cover 10 and 15, too
  // few for forty.
  const annotations = [anElement(100, 400, { name: 'GFP' }), anElement(500, 510, { name }), anElement(990, 5, { name })]
  const { inlinedLabels, outerLabels } = arrangeAnnotations(annotations, [], 200, 1000)
  expect([...inlinedLabels]).toEqual(['100-400'])
  expect(outerLabels.map(({ id }) => id)).toEqual(['990-5', '500-510'])
})

describe('outer labels', () => {
  const aLabel = (start: number, name: string): OuterLabel => ({ type: 'enzyme', id: name, name, start, end: start })
  const labelsAt = (positions: number[]) => positions.map((position, index) => aLabel(position, 'abcde'.charAt(index)))
  const group = (labels: OuterLabel[], circle = aCircle()) => groupOverlappingLabels(labels, { circle, size, yDiff: 0 })

  // A gathered label shows its first name and the number of the others. In the last case b and c
  // would fan out if they were alone, as the next test shows, but a stands too near.
  test.each([
    ['apart, and level on opposite sides', [100, 250, 750], ['a', 'b', 'c']],
    ['three fan out', [250, 251, 252], ['a', 'b', 'c']],
    ['five are gathered', [250, 251, 252, 253, 254], ['a,+4']],
    ['a fan that would touch its neighbour is not opened', [225, 250, 251], ['a', 'b,+1']],
  ])('%s', (_, positions, texts) => expect(group(labelsAt(positions)).map(({ name }) => name)).toEqual(texts))

  test('a fan level with the centre steps up and outward from one fork', () => {
    // Both lines leave the circle at 400 + 200 and fork 28 px further out. The names then stand 30
    // and 15 px above the centre's height.
    expect(group(labelsAt([250, 251]))).toMatchObject([
      { lineCoor: { x: 600, y: 300 }, forkCoor: { x: 628, y: 300 }, textCoor: { x: 628, y: 270 }, grouped: false },
      { forkCoor: { x: 628, y: 300 }, textCoor: { x: near(649.6), y: 285 }, textAnchor: 'start' },
    ])
  })

  test('they turn with the map, and stand clear of a short sequence’s letters', () => {
    // From 180 across the origin to 20 the middle is base 0, which a central index of 50 turns a
    // quarter to the left. The line starts 242 px from the centre instead of 200, beyond the
    // letters.
    const across: OuterLabel = { type: 'annotation', id: 'a', name: 'a', start: 180, end: 20 }
    expect(group([across], aCircle(200, 50))).toMatchObject([
      { lineCoor: { x: 158, y: near(300) }, textCoor: { x: 151 }, textAnchor: 'end' },
    ])
  })

  test('a name that would leave the drawing becomes a count, whose box lists it in pieces', () => {
    const groups = group([aLabel(250, 'n'.repeat(60))])
    expect(groups).toMatchObject([{ name: '+1', grouped: true }])
    const boxes = groups.map(count => layOutGroupBox(count, { width: 300, height: 600 }))
    // The pieces add up to all 60 letters, and the box ends within the width of 300.
    expect(boxes.flatMap(({ rows }) => rows.map(({ names }) => names[0]?.name.length))).toEqual([31, 29])
    expect(boxes.map(({ frame }) => frame.x + frame.width)).toEqual([near(292.8)])
  })
})
