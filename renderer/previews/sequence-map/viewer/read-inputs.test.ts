/*
 * Checks how raw inputs are normalised before drawing: ranges wrapped onto the sequence, frames
 * cut to whole codons, zoom clamped and line lengths computed. Ranges are written as short
 * start-end text, which fixtures turn into elements and back, so a case compares plain strings.
 * Nothing is rendered, and since a missing id is filled in at random, that one is matched by its
 * pattern alone.
 */
import { expect, test } from 'vitest'
import { elementsOf, textOfRanges } from '../map-element.fixture.ts'
import { linearSizes } from './map-sizes.ts'
import {
  isAnotherSequence,
  readAnnotations,
  readSequence,
  readTranslations,
  readZoom,
  refuseUnparsedSources,
} from './read-inputs.ts'

test('a file or an accession is refused', () => {
  for (const inputs of [{ file: 'a.gb' }, { seq: 'ATGC', accession: 'NC_000913' }]) {
    expect(() => refuseUnparsedSources(inputs)).toThrow(/accepts parsed local sequences only$/)
  }
})

test('a sequence is completed, and stays when its input becomes empty', () => {
  const held = readSequence({ seq: 'ATGC', name: 'a' })
  expect(held).toEqual({ seq: 'ATGC', compSeq: 'TACG', seqType: 'dna', name: 'a' })
  const changes = [{ seq: '', name: '' }, { seq: 'ATGC' }, { seq: 'AT' }, { name: 'b' }, { seqType: 'aa' as const }]
  expect(changes.map(inputs => isAnotherSequence(held, inputs))).toEqual([false, false, true, true, true])
})

// On 100 bases a start of 100 is kept while 101 wraps to 0, and an end of 120 becomes 20.
test('annotations are brought onto the sequence, and get an id and a colour where they have none', () => {
  const annotations = readAnnotations([{ start: 90, end: 120, direction: 'REV' }, ...elementsOf('100-5 101-100')], 100)
  expect(textOfRanges(annotations)).toBe('90-20 100-5 0-100')
  expect(annotations[0]).toMatchObject({ id: expect.stringMatching(/^\d{10}$/), direction: -1, color: '#9DEAED' })
  expect(annotations[1]).toMatchObject({ id: '100-5', color: '#8FDE8C' })
})

// 90-12 spans 22 bases across the origin, so one is dropped. 90-0 spans 10, and its end steps back
// over the origin to 99. The letter M makes the sequence a protein, whose full length replaces the
// given range.
test.each([
  ['A', '0-100', '0-99'],
  ['A', '90-11', '90-11'],
  ['A', '90-12', '90-11'],
  ['A', '90-0', '90-99'],
  ['M', '10-20', '0-100'],
])('on 100 times %s the translation %s has whole codons: %s', (letter, given, read) => {
  expect(textOfRanges(readTranslations(elementsOf(given), readSequence({ seq: letter.repeat(100) })))).toBe(read)
})

test('a zoom is kept between 0 and 100', () => {
  expect([150, -1, Number.NaN, undefined].map(linear => readZoom({ linear }).linear)).toEqual([100, 0, 50, 50])
})

// At zoom 50 the padding leaves 660 of 680 px, where 61 letters of about 10.7 px fit, rounded down
// to 60 of 11 px each. Without a scroller, 18 px come off the 500 first.
test.each([
  { scroller: 680, zoom: 50, seqType: 'dna', expected: { seqFontSize: 15, bpsPerBlock: 60, charWidth: 11 } },
  { scroller: undefined, zoom: 50, seqType: 'dna', expected: { bpsPerBlock: 40, size: { width: 462 } } },
  { scroller: 680, zoom: 50, seqType: 'aa', expected: { bpsPerBlock: 20 } },
  { scroller: 680, zoom: 0, seqType: 'dna', expected: { seqFontSize: 10, bpsPerBlock: 270 } },
  { scroller: 680, zoom: 100, seqType: 'dna', expected: { seqFontSize: 18, bpsPerBlock: 35 } },
  { scroller: 5, zoom: 50, seqType: 'dna', expected: { bpsPerBlock: 1, size: { width: 0 } } },
] as const)('a line of $seqType at zoom $zoom in $scroller px', ({ scroller, zoom, seqType, expected }) => {
  expect(linearSizes({ width: 500, height: 300 }, scroller, zoom, seqType)).toMatchObject(expected)
})
