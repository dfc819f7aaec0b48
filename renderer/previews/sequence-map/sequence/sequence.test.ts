/*
 * Checks the sequence logic on short inputs that can be worked out by hand: letters and
 * complements, translation, search, and cut sites. The enzyme table is checked as a whole, by
 * counts and by the bounds of its cuts. Many cases sit on an edge, such as the origin, a leftover
 * base or the limit on results.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { type Direction, parseDirection } from '../map-element.ts'
import { complementSeq, guessSeqType, reverseComplement } from './alphabets.ts'
import { findCutSites } from './cut-sites.ts'
import { enzymeTable } from './enzyme-table.ts'
import { searchSequence } from './search.ts'
import { translateRanges, translateSeq } from './translation.ts'

// R and Y are amino acids too, which makes ACGTRY a protein. In the last case 250 repeats fill the
// 1000 letters examined, so the dashes after them go unseen.
test.each([
  ['ACGTN', 'dna'],
  ['acgun.', 'rna'],
  ['ACGTRY', 'aa'],
  ['ACGT-', 'unknown'],
  ['', 'unknown'],
  [`${'ACGT'.repeat(250)}---`, 'dna'],
])('kind of sequence %#', (seq, kind) => expect(guessSeqType(seq)).toBe(kind))

// The dash vanishes from both strands. For the protein, * and X have no entry and are dropped,
// while M, K and Z stay without a complement.
test.each([
  ['AcGt-N', 'dna', 'AcGtN', 'TgCaN'],
  ['AcGu', 'rna', 'AcGu', 'UgCa'],
  ['BVDHKMRYSWX', 'unknown', 'BVDHKMRYSWX', 'VBHDMKYRSWX'],
  ['MK*XZ', 'aa', 'MKZ', ''],
] as const)('complement of %s as %s', (given, kind, seq, compSeq) => {
  expect(complementSeq(given, kind)).toEqual({ seq, compSeq })
})

test('a direction word counts only in one case', () => {
  expect(['reverse', 1, 'TOP', '-1', 'Forward', undefined].map(parseDirection)).toEqual([-1, 1, 1, -1, 0, 0])
})

describe('translation', () => {
  // The first two rows together cover all twenty amino acids and a stop. A codon that cannot be
  // read gives a question mark, and a leftover base gives nothing.
  test.each([
    ['atgaaatag', 'dna', 'MK*'],
    ['GCTCGTAATGATTGTCAAGAAGGTCATATTCTGTTTCCTTCTACTTGGTATGTTAGATGA', 'dna', 'ARNDCQEGHILFPSTWYVR*'],
    ['ATGNNNA', 'dna', 'M?'],
    ['AUGUAA', 'rna', 'M*'],
    ['AUGUAA', 'dna', '??'],
  ] as const)('of %s as %s', (seq, kind, protein) => expect(translateSeq(seq, kind)).toBe(protein))

  // Leftover bases are cut where reading ends: of ten, forward drops the last and reverse the
  // first. The protein is written in top-strand order, so the reverse reading N, V, S appears as
  // SVN. From 9 to 3 is four bases over the origin, and dropping one leaves 0 to 3.
  test.each<[number, number, Direction, object]>([
    [0, 10, 1, { start: 0, end: 9, AAseq: 'MKH' }],
    [0, 10, -1, { start: 1, end: 10, AAseq: 'SVN' }],
    [9, 3, -1, { start: 0, end: 3, AAseq: 'H' }],
    [8, 4, 1, { start: 8, end: 4, AAseq: 'L*' }],
  ])('from %i to %i in direction %i', (start, end, direction, expected) => {
    expect(translateRanges([{ id: '', name: '', start, end, direction }], 'ATGAAACATT', 'dna')).toMatchObject([
      expected,
    ])
  })
})

describe('search', () => {
  // The ids show start and strand. GR finds GA and GG in DNA, but in a protein R is an ordinary
  // letter and only the literal GR at 2 matches.
  test.each([
    ['both strands', 'GA', 0, 'GATC', 'dna', ['0-fwd', '2-rev']],
    ['a palindrome, the top strand first', 'gatc', 0, 'AGATC', 'dna', ['1-fwd', '1-rev']],
    ['exact matches apart', 'AA', 0, 'AAAA', 'dna', ['0-fwd', '2-fwd']],
    ['inexact ones overlapping, to the last base', 'AAA', 1, 'AAAAC', 'dna', ['0-fwd', '1-fwd', '2-fwd']],
    ['a code of the query', 'GR', 0, 'GAGG', 'dna', ['0-fwd', '2-fwd']],
    ['no code of the sequence', 'GN', 0, 'GN', 'dna', []],
    ['an amino acid that looks like a code', 'GR', 0, 'GAGRYC', 'aa', ['2-fwd']],
    ['a stop sign', 'K*', 0, 'KKK*', 'aa', ['2-fwd']],
    ['nothing for too few letters', 'ACG', 2, 'ACG', 'dna', []],
    ['nothing for spaces', '   ', 0, 'ACG', 'dna', []],
    ['nothing for pattern syntax', '(.[', 0, 'ACG', 'dna', []],
  ] as const)('finds %s', (_, query, mismatch, seq, kind, ids) => {
    expect(searchSequence(query, mismatch, seq, kind).map(({ id }) => id)).toEqual(ids)
  })

  test('gives up above 4000 matches', () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    // Restores the console even if an assertion below fails.
    onTestFinished(() => logged.mockRestore())
    // Matches do not overlap, so 8000 letters give exactly 4000, which is still allowed; two more
    // letters give 4001. The other strand is all T and adds none.
    expect(searchSequence('AA', 0, 'A'.repeat(8000), 'dna').at(-1)).toMatchObject({ start: 7998, end: 8000 })
    expect(searchSequence('AA', 0, 'A'.repeat(8002), 'dna')).toEqual([])
    expect(logged).toHaveBeenCalledOnce()
  })
})

describe('the enzyme table', () => {
  const enzymes = [...enzymeTable.values()]

  test('has the published numbers of palindromic and blunt cutters, and every cut inside its site', () => {
    expect(enzymes).toHaveLength(241)
    // A palindromic site equals its own reverse complement.
    expect(enzymes.filter(({ rseq }) => rseq === reverseComplement(rseq, 'dna'))).toHaveLength(177)
    // A blunt cutter cuts both strands at the same offset.
    expect(enzymes.filter(({ fcut, rcut }) => fcut === rcut)).toHaveLength(44)
    expect(
      enzymes.filter(({ rseq, fcut, rcut }) => Math.min(fcut, rcut) < 0 || Math.max(fcut, rcut) > rseq.length),
    ).toEqual([])
  })

  test('knows who cuts just before the site', () => {
    // An offset of 0 means a cut right before the site's first base.
    const names = (cut: 'fcut' | 'rcut') => enzymes.filter(enzyme => enzyme[cut] === 0).map(({ name }) => name)
    expect(names('fcut')).toEqual(['DpnII', 'FatI', 'MboI', 'MluCI', 'PspGI', 'Sau3AI', 'StyD4I', 'Tsp45I'])
    expect(names('rcut')).toEqual(['Hpy99I', 'NlaIII', 'TspRI'])
  })
})

describe('cut sites', () => {
  // Sites wrap at the sequence length: in nine letters, EcoRI at 6 ends at 12, thus 3, and its
  // cuts at 7 and 11 become 7 and 2. DpnII and MboI share a cut and direction, so the later one
  // listed remains.
  test.each([
    ['a palindrome once', 'GAATTC', ['ECORI'], [{ start: 0, end: 0, fcut: 1, rcut: 5, id: 'EcoRI-GAATTC-7-fwd' }]],
    ['across the origin', 'TTCCCCGAA', ['EcoRI'], [{ start: 6, end: 3, fcut: 7, rcut: 2 }]],
    ['beside the site', 'AGGTCTCAAAAAAA', ['BsaI'], [{ start: 1, end: 12, fcut: 8, rcut: 12, direction: 1 }]],
    ['on the bottom strand', 'AAAAAAGAGACCA', ['BsaI'], [{ start: 1, end: 12, fcut: 1, rcut: 5, direction: -1 }]],
    ['the later of two at one place', 'AGATCA', ['DpnII', 'MboI'], [{ name: 'MboI' }]],
    ['none for an unknown name', 'GAATTC', ['constructor'], []],
  ])('%s', (_, seq, enzymes, sites) => expect(findCutSites(seq, 'dna', enzymes)).toMatchObject(sites))

  test('of a custom enzyme keep to its range, and a protein has none', () => {
    // GATC occurs at 0 and 5; the first starts before 4 and is left out, the second ends at 9,
    // within 12.
    const own = { name: 'own', rseq: 'GATC', fcut: 1, rcut: 3, range: { start: 4, end: 12 } }
    expect(findCutSites('GATCAGATCAA', 'dna', [], { own })).toMatchObject([{ start: 5 }])
    expect(findCutSites('GATCAGATCAA', 'aa', [own])).toEqual([])
  })
})
