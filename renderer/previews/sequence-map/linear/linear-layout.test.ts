/*
 * Checks the layout of the linear view through plain numbers and path strings, without rendering a
 * component. Most cases start from blocksOf, which runs cutIntoBlocks on 100 bases and so yields
 * the blocks 0-60 and 60-100. The helpers turn x coordinates back into sequence positions, so that
 * expectations can be read as ranges. Scrolling is checked on a longer sequence, once with equal
 * blocks and once with a tall one among them.
 */
import { describe, expect, test } from 'vitest'
import { anElement, elementsOf, textOfRanges } from '../map-element.fixture.ts'
import { findCutSites } from '../sequence/cut-sites.ts'
import { partsOfRow } from './block-frame.ts'
import { type Block, cutIntoBlocks, type LinearInputs } from './blocks.ts'
import { codonParts } from './elements/codon-parts.ts'
import { cutSiteMarks, placeCutSiteLabels } from './elements/cut-site-marks.ts'
import { annotationOutline, barName, directionMarks, primerOutline } from './elements/outlines.ts'
import { edgePositions, shadedSpans } from './elements/selection-marks.ts'
import { linearTicks, tickSpacing } from './linear-ticks.ts'
import { placeAt, scrollTopAt, scrollTopFor, visibleBlocks } from './scroll-window.ts'

/** 100 bases in lines of 60, each 10 px wide. */
function blocksOf(inputs: Partial<LinearInputs> = {}): Block[] {
  // The overrides come last, so a case names only the inputs it is about.
  return cutIntoBlocks({
    name: '',
    seq: 'A'.repeat(100),
    compSeq: '',
    seqType: 'dna',
    showComplement: false,
    showIndex: true,
    annotations: [],
    primers: [],
    translations: [],
    highlights: [],
    cutSites: [],
    search: [],
    bpColors: {},
    size: { width: 600, height: 300 },
    bpsPerBlock: 60,
    charWidth: 10,
    zoom: { linear: 50 },
    lineHeight: 20,
    elementHeight: 16,
    seqFontSize: 15,
    ...inputs,
  })
}

/** Back in positions of the sequence. */
function rangeOf({ frame }: Block, { x, width }: { x: number; width: number }): string {
  // Divides by 10 because that is the charWidth set in blocksOf; a case with another charWidth
  // would need another divisor.
  return `${frame.firstBase + x / 10}-${frame.firstBase + (x + width) / 10}`
}

// An arrow marks a side on which the annotation goes on elsewhere. 70-0 has none, because it only
// touches the origin and becomes 70-100. 50-10 has both ends in the first block, which lists the
// end at 0-10 before the start at 50-60, and 30-30 goes all the way round.
test.each([
  ['10-50', ['10-50', '']],
  ['50-100', ['50-60>', '<60-100']],
  ['70-0', ['', '70-100']],
  ['90-10', ['<0-10', '90-100>']],
  ['60-10', ['<0-10', '60-100>']],
  ['90-60', ['<0-60', '90-100>']],
  ['50-10', ['<0-10 50-60>', '<60-100>']],
  ['30-30', ['<0-30 30-60>', '<60-100>']],
])('the blocks show the annotation %s as %j', (range, shown) => {
  const partsIn = (block: Block) =>
    block.annotationRows
      .flatMap(({ elements }) => partsOfRow(elements, block.frame))
      .map(({ part }) => `${part.overflowLeft ? '<' : ''}${rangeOf(block, part)}${part.overflowRight ? '>' : ''}`)
  expect(blocksOf({ annotations: elementsOf(range) }).map(block => partsIn(block).join(' '))).toEqual(shown)
})

describe('a block', () => {
  // Six bases of the site and 94 of filler make 100 again, so the blocks stay 0-60 and 60-100.
  const seq = `GAATTC${'A'.repeat(94)}`
  const full = {
    seq,
    showComplement: true,
    cutSites: findCutSites(seq, 'dna', ['EcoRI']),
    primers: [anElement(0, 9, { direction: 1 }), anElement(0, 8, { direction: -1 }), anElement(0, 7)],
    translations: [anElement(0, 9, { direction: 1, name: 'named' }), anElement(3, 12, { direction: 1 })],
    annotations: elementsOf('0-9'),
  }

  test('stacks its rows from the top, and the next block begins below them all', () => {
    // The first block adds up as 16 for the primer, three lines of 20, 16 for the reverse primer,
    // 32 for the named translation, 16 for the unnamed one and 16 for the annotation: 156. The
    // index follows 3 lower, and 156 + 20 + 22 puts the next block at 198. The primer without a
    // direction has no row.
    expect(blocksOf(full)).toMatchObject([
      {
        forwardPrimerRows: [{ y: 0 }],
        cutSiteY: 16,
        seqY: 36,
        compY: 56,
        reversePrimerRows: [{ y: 76 }],
        translationRows: [{ y: 92 }, { y: 124 }],
        annotationRows: [{ y: 140 }],
        indexY: 159,
      },
      { id: `${'A'.repeat(40)}1`, y: 198, seqY: 0, indexY: 40 },
    ])
  })

  test('has neither cuts nor a complement when zoomed out', () => {
    // A zoom of exactly 10 still counts as zoomed out. The sequence follows the primer row
    // directly at 16, and the reverse primer comes one line later at 36.
    expect(blocksOf({ ...full, zoom: { linear: 10 } })[0]).toMatchObject({
      cutSites: [],
      seqY: 16,
      reversePrimerRows: [{ y: 36 }],
    })
  })

  test('shows matches of the bottom strand only with the complement', () => {
    // The first result is with the complement, the second without.
    const search = [{ ...anElement(0, 4), direction: -1 as const }]
    expect([true, false].map(showComplement => blocksOf({ search, showComplement })[0]?.search.length)).toEqual([1, 0])
  })

  // Falls back to the sequence's length as the block size.
  test('is the only one when no letter fits', () => expect(blocksOf({ bpsPerBlock: 0 })).toHaveLength(1))
})

test('ticks stand under their bases and count from the window’s place in the record', () => {
  const [first, second] = blocksOf().map(({ frame }) => linearTicks(frame, tickSpacing(40, 'dna'), 10_000, 600))
  // Each x is the middle of a base: the twentieth begins at 190 and is 10 wide, so its tick is at
  // 195.
  expect(first?.map(({ label, x }) => `${label} at ${x}`)).toEqual([
    '10001 at 5',
    '10020 at 195',
    '10040 at 395',
    '10060 at 595',
  ])
  expect(second?.map(({ labelX }) => labelX)).toEqual([expect.closeTo(176.6), expect.closeTo(376.6)])
  // At zoom 40 a protein has a tick every 10 residues, while the DNA ticks in this test are 20
  // apart.
  expect([10, 40, 85, 100].map(zoom => tickSpacing(zoom, 'aa'))).toEqual([25, 10, 5, 5])
})

describe('outlines', () => {
  const part = { x: 0, width: 100, overflowLeft: false, overflowRight: false }

  // All cases are drawn at height 12. In the one of width 5 the head takes up the whole part, so a
  // corner occurs twice. The last case overflows on the side of its tail, where no chevrons are
  // wanted.
  test.each([
    [annotationOutline, part, 1, 'M 92 0 L 100 6 L 92 12 L 0 12 L 0 0 Z'],
    [annotationOutline, { ...part, width: 5 }, -1, 'M 5 0 L 5 12 L 5 12 L 0 6 L 5 0 Z'],
    [annotationOutline, { ...part, overflowRight: true }, 1, 'M 100 0 L 96 3 L 100 6 L 96 9 L 100 12 L 0 12 L 0 0 Z'],
    [primerOutline, part, 1, 'M 68 0 L 68 -3 L 100 12 L 0 12 L 0 0 Z'],
    [primerOutline, part, -1, 'M 100 0 L 100 12 L 32 12 L 32 15 L 0 0 Z'],
    [directionMarks, { ...part, overflowLeft: true }, -1, 'M 12 3 L 8 6 L 12 9 M 16 3 L 12 6 L 16 9'],
    [directionMarks, { ...part, overflowLeft: true }, 1, ''],
  ] as const)('case %#', (draw, shown, direction, path) => expect(draw(shown, direction, 12)).toBe(path))

  test('a name is cut to its room, or left out', () => {
    // The widths leave room for 8, 4, 2 and -5 letters. Eight just hold the full name, and four
    // hold three letters and the ellipsis.
    expect([100, 70, 60, 5].map(width => barName('promoter', width))).toEqual(['promoter', 'pro…', '', ''])
  })
})

// The second translation starts two bases before the origin, so M shows 98-100 in the last block
// and 0-1 in the first. Both pieces report the same codon, 98-1.
test.each([
  [{ start: 55, AAseq: 'MK*' }, ['M 55-58 of 55-58, K 58-60 of 58-61', 'K 60-61 of 58-61, * 61-64 of 61-64']],
  [{ start: 98, AAseq: 'MK' }, ['M 0-1 of 98-1, K 1-4 of 1-4', 'M 98-100 of 98-1']],
])('the codons of %j are cut at a block’s edge and at the origin', (translation, shown) => {
  const partsIn = ({ frame }: Block) =>
    codonParts(translation, 3, frame).map(
      part => `${part.letter} ${textOfRanges([part])} of ${textOfRanges([part.codon])}`,
    )
  expect(blocksOf().map(block => partsIn(block).join(', '))).toEqual(shown)
})

describe('cut sites', () => {
  function marksOf(seq: string, enzymes = ['EcoRI']) {
    const blocks = blocksOf({ seq, cutSites: findCutSites(seq, 'dna', enzymes) })
    return blocks.map(({ cutSites, frame }) => cutSiteMarks(cutSites, frame))
  }
  // The site starts at the given position, and the sequence is filled up with C to the 100 bases
  // that the blocks expect.
  const withSite = (at: number, site = 'GAATTC') => `${'C'.repeat(at)}${site}`.padEnd(100, 'C')

  // EcoRI cuts the top strand after the first base of its site and the bottom strand after the
  // fifth. A site at 10 is thus cut at 11 and 15, which gives 110 and 150. One at 59 is cut at 60,
  // on the border, and at 64, so both cuts are drawn in the second block. Across the origin the
  // cuts fall at 98 and 2.
  test.each([
    ['inside a block', withSite(10), [[{ topCut: 110, bottomCut: 150, connector: { x: 110, width: 40 } }], []]],
    [
      'across two blocks',
      withSite(57),
      [
        [{ topCut: 580, bottomCut: undefined, connector: { x: 580, width: 20 } }],
        [{ topCut: undefined, bottomCut: 20, connector: { x: 0, width: 20 } }],
      ],
    ],
    [
      'cutting on the edge',
      withSite(59),
      [[{ topCut: undefined, connector: undefined }], [{ topCut: 0, bottomCut: 40 }]],
    ],
    ['at the very end', withSite(94), [[], [{ highlight: { x: 340, width: 60 }, topCut: 350, bottomCut: 390 }]]],
    [
      'across the origin',
      `TTC${'C'.repeat(94)}GAA`,
      [[{ highlight: { x: 0, width: 30 }, topCut: undefined, bottomCut: 20 }], [{ topCut: 380, bottomCut: undefined }]],
    ],
  ])('%s', (_, seq, marks) => expect(marksOf(seq)).toMatchObject(marks))

  // Both enzymes match the same six bases, so both labels want the same x. The second moves right
  // in steps of two letter widths until it clears the first, three steps or 43.2 in all. From 540
  // that would run past the block's 600, so only one label is left.
  test.each([
    [10, [100, expect.closeTo(143.2)]],
    [54, [540]],
  ])('from %i on, labels give way to the right or are left out', (at, places) => {
    const [marks = []] = marksOf(withSite(at, 'GGATCC'), ['BamHI', 'NlaIV'])
    expect(placeCutSiteLabels(marks, 600).map(({ x }) => x)).toEqual(places)
  })
})

// Edges are listed with the opening one first, hence 50 before 10. The edge at 60 belongs to the
// first block when 20-60 is selected, but a caret at 60 belongs to the second.
test.each([
  [{ start: 90, end: 10, clockwise: true }, ['0-10', '90-100'], [[10], [90]]],
  [{ start: 10, end: 50, clockwise: false }, ['50-60 0-10', '60-100'], [[50, 10], []]],
  [{ start: 60, end: 20, clockwise: false }, ['20-60', ''], [[20, 60], []]],
  [{ start: 60, end: 60, clockwise: false }, ['', ''], [[], [60]]],
  [{ start: 100, end: 100, clockwise: true }, ['', ''], [[], [100]]],
])('the selection %j', (selection, shaded, edges) => {
  const shadedIn = (block: Block) => shadedSpans(selection, block.frame).map(span => rangeOf(block, span))
  expect(blocksOf().map(block => shadedIn(block).join(' '))).toEqual(shaded)
  expect(blocksOf().map(({ frame }) => edgePositions(selection, frame))).toEqual(edges)
})

describe('scrolling', () => {
  const seq = 'A'.repeat(6000)
  // Each of the 100 blocks is 62 high: a sequence line of 20, an index of 20 and a margin of 22.
  const plain = blocksOf({ seq })
  // The 30 annotations share one range, so each needs a row of its own, and block 10 grows by 30 ×
  // 16 = 480.
  const withTallBlock = blocksOf({ seq, annotations: elementsOf('600-660 '.repeat(30)) })

  // `to` is exclusive, as the last of the 100 blocks has index 99. A view from 620 to 920 touches
  // the blocks 10 to 14, and the result takes in 9 and 15 as well.
  test.each([
    ['at the top', plain, 0, { from: 0, to: 6 }],
    ['in the middle', plain, 620, { from: 9, to: 16 }],
    ['at the end', plain, 5920, { from: 94, to: 100 }],
    ['deep inside a tall block', withTallBlock, 1000, { from: 10, to: 14 }],
  ])('draws the blocks in view %s', (_, blocks, scrollTop, visible) => {
    expect(visibleBlocks(blocks, scrollTop, 300)).toEqual(visible)
  })

  test('stops half a block above a position', () => {
    // Position 130 lies in block 2, whose top is at 124; half a block of 62 less gives 93.
    // Position 7000 is beyond the sequence and has no place to scroll to.
    expect([130, 7000].map(position => scrollTopFor(plain, position))).toEqual([93, undefined])
  })

  test('keeps its place when a block above grows', () => {
    // Scrolled to 2000, the view starts 16 into block 32, well below the block that has grown, so
    // the same place is now 480 further down.
    expect(scrollTopAt(withTallBlock, placeAt(plain, 2000))).toBe(2000 + 30 * 16)
  })
})
