/*
 * Checks how locations and features are read from GenBank and SnapGene text. The location tables
 * pair an expression with its ranges or with the reason for having none. The feature tests run
 * small samples through the extractors and compare names, attributes and ranges, and the last
 * table holds XML that must be refused.
 */
import { expect, test } from 'vitest'
import { makeGenbank } from '../../tests/support/samples/sequence-files.ts'
import { extractGenbankFeatures } from './genbank-features.ts'
import { parseSequenceLocation } from './parse-sequence-location.ts'
import { extractSnapgeneFeatures } from './snapgene-features.ts'

/**
 * nested(2) gives complement(complement(1..10)). An even depth ends on the forward strand, and 32
 * is the deepest that the parser takes.
 */
const nested = (depth: number) => `${'complement('.repeat(depth)}1..10${')'.repeat(depth)}`

// Expected ranges are written as strand, zero-based start and exclusive end. On this circular
// length of 1000, 900..100 crosses the origin and splits in two.
test.each([
  ['100..200', '+99-200'],
  ['5', '+4-5'],
  ['complement(join(1..10, 20..30))', '-0-10 -19-30'],
  ['order(complement(1..10),20..30)', '-0-10 +19-30'],
  ['900..100', '+899-1000 +0-100'],
  [nested(32), '+0-10'],
])('%s is placed', (location, expected) => {
  const { ranges } = parseSequenceLocation(location, 1000, true)
  expect(ranges.map(({ start, end, strand }) => `${strand > 0 ? '+' : '-'}${start}-${end}`).join(' ')).toBe(expected)
})

// The same length, now linear, so 900..100 has no place. J1:7..>9 is both fuzzy and foreign, and
// the fuzzy reason comes first. 8193 digits are one more than the limit.
test.each([
  ['模糊位置', ['<1..10', 'join(1..5,J1:7..>9)']],
  ['外部记录', ['J00194.1:100..202']],
  ['无法精确', ['', '900..100', '0..10', '1..1001', '10^11', '102.110', 'join(1..2', 'complement(1,2)', nested(33)]],
  ['过长', ['1'.repeat(8193)]],
])('locations that get "%s"', (reason, locations) => {
  for (const location of locations) {
    expect(parseSequenceLocation(location, 1000, false)).toEqual({
      ranges: [],
      diagnostic: expect.stringContaining(reason),
    })
  }
})

test('GenBank features take their names from their qualifiers, and end with their table', () => {
  const features = [
    ['CDS', 'join(1..3,', '7..9)', '/note="a\\b "" c', '  and" d', '/gene="lacZ"', '/gene=007', '/pseudo'],
    ['promoter', '1..2', '/label=""', '/note="wrapped at', '  a space"', '/translation="MKL', '  AVT"'],
    ['misc_feature', '3..4'],
  ]
  // Windows line ends must not get into the values, and the BASE COUNT line added below must end
  // the last feature.
  const [header] = makeGenbank({ residues: 'A', features }).replaceAll('\n', '\r\n').split('ORIGIN')
  expect(extractGenbankFeatures(`${header}BASE COUNT 9 a\r\n`, 9, false).annotations).toMatchObject([
    {
      name: 'lacZ',
      location: 'join(1..3,7..9)',
      attributes: { note: ['a b " c and d'], gene: ['lacZ', '7'], pseudo: [''] },
    },
    { name: 'promoter', attributes: { note: ['wrapped at a space'], translation: ['MKLAVT'] } },
    { id: 'feature-2', name: 'Untitled Feature', ranges: [{ start: 2, end: 4 }] },
  ])
})

// Entities stay encoded, and 007 keeps its zeros, unlike a bare number in GenBank.
test('SnapGene features keep their text as it is written', () => {
  const xml = `<?xml version="1.0"?><Features>
    <Feature name="a&amp;b" type="CDS" directionality="2"><Segment range="1-10"/><Segment range="20-30"/>
      <Q name="note"><V text="007"/><V><![CDATA[x&y]]></V><V int="1"/><V/></Q></Feature><Feature/></Features>`
  expect(extractSnapgeneFeatures(xml, 30, false).annotations).toMatchObject([
    {
      name: 'a&amp;b',
      location: 'join(1..10,20..30)',
      ranges: [{ strand: -1 }, { strand: -1 }],
      attributes: { note: ['007', 'x&y', '1', ''] },
    },
    { name: 'Feature', type: 'misc_feature', ranges: [] },
  ])
})

// In turn: a doctype, an unclosed element, an unquoted value, two roots, text after the root, a
// surplus end tag, a cut tag, and nothing.
test.each([
  '<!doctype a><Features/>',
  '<Features><Feature></Features>',
  '<Features a=1/>',
  '<a/><a/>',
  '<a/>x',
  '<a/></a>',
  '<a><',
  '',
])('%s is refused', xml => {
  expect(() => extractSnapgeneFeatures(xml, 1, false)).toThrow('SnapGene 注释 XML 无效。')
})
