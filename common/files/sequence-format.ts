import type { SequencePreviewGrant } from './preview-file.ts'

export type SequenceFormat = SequencePreviewGrant['format']

const extensions: [SequenceFormat, string[]][] = [
  ['fasta', ['fa', 'fasta', 'fna', 'ffn', 'faa', 'frn']],
  ['genbank', ['gb', 'gbk', 'genbank']],
  ['snapgene', ['dna']],
]

/** A name without a dot is its own extension. */
export function sequenceFormatOf(name: string): SequenceFormat | undefined {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  return extensions.find(([, known]) => known.includes(extension))?.[0]
}
