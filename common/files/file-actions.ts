import type { VersionedPreviewFile } from './preview-file.ts'

export interface ProjectFileEntry {
  name: string
  path: string
  kind: 'file' | 'directory' | 'link'
}

export interface ProjectFileListPage {
  entries: ProjectFileEntry[]
  /** Null when this page reaches the end. */
  nextOffset: number | null
  total: number
}

export interface ProjectPreviewFile extends VersionedPreviewFile {
  /** Size, modification time and inode. Only ever compared for equality. */
  diskStamp: string
  /** A large HTML file whose text wasn't read. */
  sourceDeferred?: boolean
  /** Nothing was read. Asking again with this `diskStamp` reads it. */
  requiresLargeFileConfirmation?: boolean
}

/** Unsaved edits by path, each with the version that they started from. */
export type EditRecoveryDocuments = Record<string, { text: string; version: string }>

/** Paths are relative to the project's folder, which is the empty one. */
export type FileActionRequest = { projectId: string } & (
  | { kind: 'list'; path: string; offset?: number; hidden?: boolean }
  | { kind: 'stat' | 'trash' | 'reveal' | 'external'; path: string }
  | { kind: 'read'; path: string; confirmedLargeFileStamp?: string; includeSource?: boolean }
  | { kind: 'save'; path: string; text: string; version: string }
  | { kind: 'create'; path: string; directory: boolean }
  | { kind: 'copy' | 'rename' | 'move'; path: string; target: string }
  | { kind: 'recovery'; documents?: EditRecoveryDocuments }
)

export interface FileActionResults {
  list: ProjectFileListPage
  stat: { diskStamp: string; size: number }
  read: ProjectPreviewFile
  save: ProjectPreviewFile
  create: null
  trash: null
  copy: null
  rename: null
  move: null
  reveal: null
  external: null
  recovery: EditRecoveryDocuments
}
