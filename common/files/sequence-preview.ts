import type { SequenceFormat } from './sequence-format.ts'

/** A record is shown, and copied from, in windows of this many residues. */
export const sequenceWindowLength = 10_000
export const sequenceSourcePageBytes = 65_536
export const maxSequenceQueryLength = 4096

export interface SequenceRecordSummary {
  id: string
  name: string
  description: string
  /** A fault that was found while indexing. */
  error?: string
}

export interface SequenceIndex {
  records: SequenceRecordSummary[]
  diagnostics: string[]
}

/** From 0, the end excluded. A range across the origin comes as two. */
export interface SequenceRange {
  start: number
  end: number
  strand: 1 | -1 | 0
}

export interface SequenceAnnotation {
  id: string
  name: string
  type: string
  location: string
  attributes: Record<string, string[]>
  /** Empty when the location can't be placed exactly; `diagnostic` then says why. */
  ranges: SequenceRange[]
  diagnostic?: string
}

export type SequenceKind = 'dna' | 'rna' | 'protein' | 'ambiguous'
export type SequenceTopology = 'circular' | 'linear' | 'unknown'

export interface SequenceRecord extends SequenceRecordSummary {
  /** The window that begins at `offset`, in upper case. */
  sequence: string
  offset: number
  /** Of the whole record. */
  length: number
  kind: SequenceKind
  topology: SequenceTopology
  annotations: SequenceAnnotation[]
  /** Also counts the features that are left out of `annotations`. */
  annotationCount: number
  diagnostics: string[]
}

export interface SequenceSearchReply {
  matches: number[]
  truncated: boolean
}

/** `offset` and `total` count bytes within the record. */
export interface SequenceSourcePage {
  text: string
  offset: number
  total: number
}

export type SequenceRead =
  | { kind: 'index' }
  | { kind: 'record'; recordId?: string; offset?: number }
  | { kind: 'source'; recordId?: string; offset?: number }
  | { kind: 'search'; recordId?: string; query: string }
  | { kind: 'selection'; recordId?: string; start: number; end: number }

export type SequencePreviewRequest = (SequenceRead | { kind: 'cancel' | 'release' }) & {
  token: string
  requestId: string
}

/** Each kind of read is answered in the field of its name. */
export interface SequenceAnswers {
  index: SequenceIndex
  record: SequenceRecord
  search: SequenceSearchReply
  source: SequenceSourcePage
  selection: string
}

export interface SequencePreviewReply extends Partial<SequenceAnswers> {
  requestId: string
  version: string
  recordId?: string
}

export interface SequenceWorkerData {
  /** With no link in it. */
  path: string
  name: string
  format: SequenceFormat
  version: string
}

export type SequenceWorkerMessage = { value: SequencePreviewReply } | { requestId: string; error: string }

/** Another key means that the file has changed, or is another file. */
export function sequenceFileVersion(status: Record<'dev' | 'ino' | 'size' | 'mtimeNs' | 'ctimeNs', bigint>): string {
  return [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join(':')
}
