/** Stands for a staged file, anywhere inside the value of the key that the file was staged under. */
export interface AttachmentReference {
  __vrdFileRef: string
}

export interface DraftFile {
  name: string
  type: string
  bytes: Uint8Array
}

export type DraftRequest =
  | { kind: 'read'; key: string }
  | { kind: 'write'; key: string; value: unknown }
  /** A pending cloud operation is cleared only by a value that names it. */
  | { kind: 'clear'; key: string; value?: { operation_id: string } }
  | { kind: 'stage-file'; key: string; value: DraftFile }
  | { kind: 'read-file'; key: string; value: AttachmentReference }
  | { kind: 'discard-file'; key: string; value: AttachmentReference }

export type DraftKind = DraftRequest['kind']

export interface DraftAnswers {
  /** Null for a key that holds nothing. */
  read: unknown
  write: null
  clear: null
  'stage-file': AttachmentReference
  'read-file': DraftFile
  'discard-file': null
}

/** What the window sends, with the revision of the account that the user was working in. */
export type WindowDraftRequest = Exclude<DraftRequest, { kind: 'discard-file' }> & { revision: number }
