/*
 * Builds the sequences shown by the map gallery, with features placed at known positions between
 * random stretches. Positions count from zero and ends are exclusive, so changing the length of
 * one piece shifts what follows it.
 */
import type { SequenceMapInputs } from '../../renderer/previews/sequence-map/index.ts'
import { seededRandom } from '../support/random.ts'

function randomSequence(length: number, letters = 'ACGT'): string {
  // Seeded with the length, so a sample keeps its letters from run to run.
  const random = seededRandom(length)
  // charAt drops the fraction: 0.6 of four letters is 2.4, which picks index 2, G.
  return Array.from({ length }, () => letters.charAt(random() * letters.length)).join('')
}

const cloningSite = 'GAATTCGAGCTCGGTACCCGGGGATCCTCTAGAGTCGACCTGCAGGCATGCAAGCTT'
const reporter = 'ATGGTGAGCAAGGGCGAGGAGCTGTTCACCGGGGTGGTGCCCATCCTGGTCGAGCTGGACGGCGACGTAAACGGCCACAAGTAA'

/**
 * The pieces add up: 59 + 57 puts the cloning site at 59–116, four more bases start the reporter
 * at 120, its 84 bases end at 204, and 1796 more make 2000. The ori runs over the origin, from
 * 1800 round to 25.
 */
export const plasmid = {
  name: 'pDemo-2K',
  seq: `${randomSequence(59)}${cloningSite}TGCA${reporter}${randomSequence(1796)}`,
  annotations: [
    { name: 'MCS', start: 59, end: 116 },
    { name: 'reporter', start: 120, end: 600, direction: 'forward' },
    { name: 'terminator', start: 640, end: 690, direction: 1 },
    { name: 'AmpR', start: 800, end: 1300, direction: 'REV' },
    { name: 'AmpR promoter', start: 1290, end: 1350, direction: -1 },
    { name: 'ori', start: 1800, end: 25, direction: 1 },
  ],
  primers: [
    { name: 'seq-F', start: 12, end: 32, direction: 1 },
    { name: 'seq-R', start: 150, end: 172, direction: -1 },
  ],
  translations: [{ name: 'peptide', start: 120, end: 204, direction: 1 }],
  enzymes: ['EcoRI', 'SacI', 'kpni', 'BamHI', 'XbaI', 'PstI', 'HindIII', 'BsaI'],
  highlights: [{ start: 40, end: 52, color: 'rgba(133, 166, 255, 0.4)' }],
} satisfies SequenceMapInputs

/**
 * 100 bases. The closing GAA and opening TTC form GAATTC, an EcoRI site across the origin. GAGACC
 * is the reverse complement of GGTCTC, so the custom enzyme's site lies on the other strand.
 */
export const oligo = {
  name: 'oligo',
  seq: `TTC${randomSequence(40)}GAGACC${randomSequence(48)}GAA`,
  annotations: [{ name: 'insert', start: 20, end: 50, direction: -1 }],
  translations: [{ start: 91, end: 12, direction: -1 }],
  enzymes: ['EcoRI'],
  enzymesCustom: { own: { name: 'BsaI', rseq: 'GGTCTCNNNNN', fcut: 7, rcut: 11 } },
  highlightedRegions: [{ start: 60, end: 70 }],
  bpColors: { a: '#4c7021', c: '#2c65a3', g: '#95590c', t: '#a83e4f' },
  viewer: 'both_flip',
} satisfies SequenceMapInputs

/**
 * Starts are 20 apart and lengths run from 15 to 87, so many genes overlap. The last would end at
 * 10,019 and is cut to 10,000.
 */
export const longRecord = {
  seq: randomSequence(10_000),
  annotations: Array.from({ length: 500 }, (_, index) => ({
    name: `gene${index + 1}`,
    start: index * 20,
    end: Math.min(index * 20 + 15 + (index % 7) * 12, 10_000),
    direction: index % 3 === 0 ? -1 : 1,
    color: '#45a79d',
  })),
} satisfies SequenceMapInputs

export const protein = {
  seq: `M${randomSequence(119, 'ACDEFGHIKLMNPQRSTVWY')}`,
  annotations: [{ name: 'signal peptide', start: 0, end: 22 }],
} satisfies SequenceMapInputs
