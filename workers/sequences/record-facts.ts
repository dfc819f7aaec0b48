import type { SequenceKind, SequenceRecord } from '../../common/files/index.ts'
import { MiB } from '../../lib/pure/sizes.ts'

export const maxAnnotations = 2000
/** Bytes of a SnapGene features packet, characters of a GenBank header. */
export const maxHeaderBytes = 2 * MiB

export type Features = Pick<SequenceRecord, 'annotations' | 'annotationCount'>
export type DeclaredKind = Exclude<SequenceKind, 'ambiguous'>

/** What a file says about a record, beside its residues. */
export interface RecordFacts extends Features, Pick<SequenceRecord, 'topology' | 'diagnostics'> {
  declaredKind?: DeclaredKind | undefined
  declaredLength?: number | undefined
}
