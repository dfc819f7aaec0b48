/*
 * Describes a received share after its checks, and says which source kinds bring a file tree or
 * hashed files. The parsers branch on these two questions and on the kind itself, so the optional
 * fields below follow from the kind.
 */
import type { SharedBibliography } from '../bibliography.ts'
import type { SourceContext } from '../share-source.ts'

/**
 * The type of a kind is derived from this list, so adding one here changes both the runtime check
 * and the type.
 */
export const receivedSourceKinds = [
  'vrd_agent_text',
  'vrd_agent_record',
  'vrd_direct_record',
  'vrd_local_files',
  'vrd_library_objects',
] as const

export type ReceivedSourceKind = (typeof receivedSourceKinds)[number]

export const hasFileTree = (kind?: ReceivedSourceKind): boolean =>
  kind === 'vrd_local_files' || kind === 'vrd_library_objects'

/** Only such files can be proven, and so opened or saved. */
export const hasHashedFiles = (kind?: ReceivedSourceKind): boolean => kind === 'vrd_direct_record' || hasFileTree(kind)

export type ReceivedPart =
  | { kind: 'text'; text: string }
  | { kind: 'image'; artifact_id: string }
  | { kind: 'file'; artifact_id: string }
  /** Read at the nested path that ends in this index. */
  | { kind: 'record'; index: number; title: string }

/**
 * The author and the time are set only for `vrd_direct_record`, and the parts for that kind and
 * `vrd_agent_record`.
 */
export interface ReceivedMessage {
  role: 'user' | 'agent'
  text: string
  author?: string
  created_at?: string
  parts?: ReceivedPart[]
}

export interface ReceivedConversation {
  title: string
  messages: ReceivedMessage[]
}

export interface ReceivedFile {
  artifact_id: string
  file_name: string
  mime_type: string
  size_bytes: number
  /**
   * Set when hasHashedFiles holds for the share's kind.
   */
  content_sha256?: string
}

export type ReceivedEntry = { kind: 'file'; path: string; artifact_id: string } | { kind: 'directory'; path: string }

export type ReceivedLiterature = SharedBibliography & { id: string; artifact_ids: string[] }

export interface ReceivedShareContent {
  delivery_id: string
  title: string
  conversations: ReceivedConversation[]
  files: ReceivedFile[]
  allow_download: boolean
  expires_at?: string | null
  source_context?: SourceContext
  created_at?: string
  allow_save_copy?: true
  note?: string
  source_kind?: ReceivedSourceKind
  /**
   * Set only for a file tree; the literatures only for `vrd_library_objects`.
   */
  entries?: ReceivedEntry[]
  literatures?: ReceivedLiterature[]
}
