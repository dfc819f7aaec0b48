import { type MapElement, unwrap } from '../map-element.ts'
import { reverseComplement, reversed, type SeqType } from './alphabets.ts'

export interface MapTranslation extends MapElement {
  /** In the top strand's order, whichever way the frame reads. */
  AAseq: string
}

/** NCBI translation table 1, its codons in the order TTT, TTC, TTA, TTG, TCT and so on. */
const standardCode = 'FFLLSSSSYY**CC*WLLLLPPPPHHQQRRRRIIIMTTTTNNKKSSRRVVVVAAAADDEEGGGG'

function codonTable(bases: string): ReadonlyMap<string, string> {
  const letters = [...bases]
  const codons = letters.flatMap(first => letters.flatMap(second => letters.map(third => first + second + third)))
  return new Map(codons.map((codon, index) => [codon, standardCode.charAt(index)]))
}

const dnaCodons = codonTable('TCAG')
const rnaCodons = codonTable('UCAG')

export function basesPerResidue(seqType: SeqType): number {
  return seqType === 'aa' ? 1 : 3
}

export function translateSeq(seq: string, seqType: SeqType): string {
  if (seqType === 'aa') return seq
  const table = seqType === 'rna' ? rnaCodons : dnaCodons
  const codons = seq.toUpperCase().match(/.{3}/gs) ?? []
  return codons.map(codon => table.get(codon) ?? '?').join('')
}

/** A frame is anchored where its reading begins, so a partial codon falls off the other end. */
export function translateRanges(ranges: readonly MapElement[], seq: string, seqType: SeqType): MapTranslation[] {
  return ranges.map(range => {
    const forward = range.direction === 1
    const rangeEnd = unwrap(range.end, range.start, seq.length)
    const bases = (seq + seq).slice(range.start, rangeEnd)
    const AAseq = forward
      ? translateSeq(bases, seqType)
      : reversed(translateSeq(reverseComplement(bases, seqType), seqType))
    const length = AAseq.length * basesPerResidue(seqType)
    const start = forward ? range.start : rangeEnd - length
    return { ...range, AAseq, start: start % seq.length, end: (start + length) % seq.length || seq.length }
  })
}
