/*
 * Joins the index summary, the facts from the file and the residue scan into the record that is
 * shown. Contradictions that leave the residues readable become diagnostics, while an empty
 * record, an offset past the end or letters outside the alphabet throw.
 */
import type { SequenceKind, SequenceRecord, SequenceRecordSummary } from '../../common/files/index.ts'
import { type DeclaredKind, maxAnnotations, type RecordFacts } from './record-facts.ts'
import type { ResidueScan } from './residue-scan.ts'

/**
 * The letters beside A, C, G and T or U are the IUPAC codes for uncertain bases. A "?" from the
 * scan fits none of the three.
 */
const alphabets = { dna: /^[ACGTRYSWKMBDHVN]*$/, rna: /^[ACGURYSWKMBDHVN]*$/, protein: /^[A-Z*]*$/ }

export function describeRecord(summary: SequenceRecordSummary, facts: RecordFacts, scan: ResidueScan): SequenceRecord {
  const { declaredKind, declaredLength, topology, annotations, annotationCount } = facts
  const { length, window: sequence, windowStart: offset } = scan
  const kind = settleKind(scan.letters, declaredKind)
  if (length === 0) throw new Error('此记录只有标题，没有序列。')
  if (offset >= length) throw new Error('区间超出序列长度。')
  const notes = [
    ...facts.diagnostics,
    summary.error,
    declaredLength && declaredLength !== length && `声明长度 ${declaredLength} 与读取长度 ${length} 不一致。`,
    kind === 'ambiguous' && '序列字符同时可能属于核酸或蛋白，类型未确定。',
    annotationCount > maxAnnotations && `共 ${annotationCount} 个注释，本次详情最多载入 2000 个。`,
  ]
  // Conditions that don't hold leave false, 0 or undefined in the list, which the filter drops;
  // the set removes repeats.
  const diagnostics = [...new Set(notes.filter(note => typeof note === 'string'))]
  return { ...summary, sequence, length, offset, kind, topology, annotations, annotationCount, diagnostics }
}

function settleKind(letters: string, declared: DeclaredKind | undefined): SequenceKind {
  const isNucleic = alphabets.dna.test(letters) || alphabets.rna.test(letters)
  // The public databases write RNA with T.
  const fits = declared === 'rna' ? isNucleic : alphabets[declared ?? 'protein'].test(letters)
  if (!fits) throw new Error('记录包含不符合声明类型的字符，未删除或替换原序列。')
  // Undeclared ACGT could be a protein as well, so it is ambiguous; MKL can only be protein.
  return declared ?? (isNucleic ? 'ambiguous' : 'protein')
}
