/*
 * Holds the letters of each kind of sequence and what follows from them: guessing the kind,
 * complementing, and finding a text that may contain degenerate codes. Tables are built once from
 * the DNA ones, with RNA derived by swapping t for u. Lookups by kind then need no branches.
 */
import { literalPattern } from '../../../../lib/pure/text/literal-pattern.ts'

export type SeqType = 'dna' | 'rna' | 'aa' | 'unknown'

type LetterTable = ReadonlyMap<string, string>

const aminoAcids = 'acdefghiklmnpqrstvwy'
const guessedLength = 1000

/**
 * Only the values change, and one replacement is enough because no value holds more than one t.
 */
const inRna = (table: LetterTable): LetterTable =>
  new Map([...table].map(([key, letters]) => [key, letters.replace('t', 'u')]))

const inBothCases = (table: LetterTable): LetterTable =>
  new Map([...table, ...[...table].map(([key, letter]) => [key.toUpperCase(), letter.toUpperCase()] as const)])

const dnaCodes: LetterTable = new Map([
  ['b', 'cgt'],
  ['d', 'agt'],
  ['h', 'act'],
  ['k', 'gt'],
  ['m', 'ac'],
  ['n', 'acgt'],
  ['r', 'ag'],
  ['s', 'cg'],
  ['v', 'acg'],
  ['w', 'at'],
  ['x', 'acgt'],
  ['y', 'ct'],
])

/** The letters that each degenerate code stands for, in lower case. */
export const degenerateCodes: Record<SeqType, LetterTable> = {
  dna: dnaCodes,
  rna: inRna(dnaCodes),
  aa: new Map(Object.entries({ b: 'dn', j: 'il', z: 'eq', x: aminoAcids })),
  unknown: dnaCodes,
}

/**
 * The two strings pair up by index, so they must stay equally long and in the same order.
 */
const dnaComplements: LetterTable = new Map(
  [...'atcgbvdhkmryswnxu'].map((letter, index) => [letter, 'tagcvbhdmkyrswnxa'.charAt(index)]),
)

/**
 * Amino acids map to an empty string, so they are kept in the sequence but leave the other strand
 * empty.
 */
const complements: Record<SeqType, LetterTable> = {
  dna: inBothCases(dnaComplements),
  rna: inBothCases(inRna(dnaComplements)),
  aa: inBothCases(new Map([...`${aminoAcids}bjz`].map(letter => [letter, '']))),
  unknown: inBothCases(dnaComplements),
}

const guesses: [SeqType, RegExp][] = [
  ['dna', /^[atgcn.]+$/i],
  ['rna', /^[augcn.]+$/i],
  ['aa', new RegExp(`^[${aminoAcids}*bjxz]+$`, 'i')],
]

/**
 * The order of the guesses matters: ACGT would also pass as amino acids, so DNA is tried first. An
 * empty text matches none and is unknown.
 */
export function guessSeqType(seq: string): SeqType {
  const beginning = seq.slice(0, guessedLength)
  return guesses.find(([, letters]) => letters.test(beginning))?.[0] ?? 'unknown'
}

/** A character without a complement is dropped from both strands. */
export function complementSeq(seq = '', seqType: SeqType = 'unknown'): { seq: string; compSeq: string } {
  // The second strand is not reversed: each letter stands under its partner, and case is kept.
  const table = complements[seqType]
  const kept = [...seq].filter(letter => table.has(letter))
  return { seq: kept.join(''), compSeq: kept.map(letter => table.get(letter)).join('') }
}

export function reverseComplement(seq: string, seqType: SeqType): string {
  return reversed(complementSeq(seq, seqType).compSeq)
}

export function reversed(text: string): string {
  return [...text].reverse().join('')
}

/** Only the text's codes are expanded: an N in the searched sequence is no base. */
function degeneratePattern(text: string, seqType: SeqType): RegExp {
  const parts = [...text.toLowerCase()].map(letter => {
    const letters = degenerateCodes[seqType].get(letter)
    return letters ? `[${letters}]` : literalPattern(letter)
  })
  // For DNA, GR becomes g[ag]. The g flag is required by matchAll.
  return new RegExp(parts.join(''), 'gi')
}

/** Where the text is found, from left to right and without overlaps. */
export function findMatchStarts(text: string, seq: string, seqType: SeqType): number[] {
  // An empty text would match at every position, so it is turned away first.
  return text ? Array.from(seq.matchAll(degeneratePattern(text, seqType)), match => match.index) : []
}
