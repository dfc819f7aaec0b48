export type PreviewKind = 'image' | 'pdf' | 'audio' | 'video' | 'text' | 'csv' | 'binary' | 'sequence'

/** Lets the window ask about a sequence file without holding the file or its path. */
export interface SequencePreviewGrant {
  token: string
  version: string
  format: 'fasta' | 'genbank' | 'snapgene'
  parserVersion: 'vrd-sequence-1'
}

/** Every file that the window shows, wherever it comes from. */
export interface PreviewFile {
  name: string
  /** Where it comes from, as the caller words it: a path in the project, `attachment:<id>`, `cloud://<node id>`. */
  path: string
  kind: PreviewKind
  /** Empty unless the kind is `text` or `csv`. */
  text: string
  /** The bytes, unchanged, of an image, a PDF, audio or video. */
  dataURL?: string
  size?: number
  sequence?: SequencePreviewGrant
  /** The extension of a converted Office file, such as `DOCX`. */
  format?: string
  /** One line to show above the preview. */
  notice?: string
  cache_hit?: boolean
}

export interface VersionedPreviewFile extends PreviewFile {
  /** The SHA-256 of the bytes, or the grant's version for a sequence file. */
  version: string
  editable: boolean
}
