import type { Range } from '../../map-element.ts'
import type { MapTranslation } from '../../sequence/translation.ts'
import type { BlockFrame } from '../block-frame.ts'

export interface CodonPart extends Range {
  letter: string
  /** The whole codon, which may go on in another block or across the origin. */
  codon: Range
}

/** What a block shows of each amino acid. */
export function codonParts(
  translation: Pick<MapTranslation, 'start' | 'AAseq'>,
  unit: number,
  frame: BlockFrame,
): CodonPart[] {
  const { firstBase, lastBase, seqLength } = frame
  const parts: CodonPart[] = []
  // The frame is laid over the block twice: from its start, and as it comes back across the origin.
  for (const origin of [translation.start, translation.start - seqLength]) {
    const first = Math.max(Math.floor((firstBase - origin) / unit), 0)
    const beyond = Math.min(Math.ceil((lastBase - origin) / unit), translation.AAseq.length)
    for (let index = first; index < beyond; index++) {
      const start = origin + index * unit
      parts.push({
        letter: translation.AAseq.charAt(index),
        start: Math.max(start, firstBase),
        end: Math.min(start + unit, lastBase),
        codon: { start: (start + seqLength) % seqLength, end: (start + unit) % seqLength || seqLength },
      })
    }
  }
  return parts
}
