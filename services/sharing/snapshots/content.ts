import type { PaperFields } from '../../literature/papers.ts'

export interface Artifact {
  artifact_id: string
  file_name: string
  mime_type: string
  size_bytes: number
  content_sha256: string
}

export type SharedPart =
  | { kind: 'text'; text: string }
  | { kind: 'image' | 'file'; artifact_id: string }
  | { kind: 'record'; index: number; title: string }

export interface SharedMessage {
  role: 'user' | 'agent'
  text: string
  author?: string
  created_at?: string
  parts?: SharedPart[]
}

export type SharedEntry = { kind: 'directory'; path: string } | { kind: 'file'; path: string; artifact_id: string }

export type SharedPaper = PaperFields & { id: string; artifact_ids: string[] }

/** All that a snapshot holds, mostly in the form in which a recipient reads it. */
export interface Content {
  messages: SharedMessage[]
  files: Artifact[]
  /** A folder comes before what lies in it. */
  entries: SharedEntry[]
  literatures: SharedPaper[]
  /** The deliveries that its `record` parts open, by their index. */
  nested: string[]
  source_context?: { conversation_title: string; project_name?: string }
}

export const emptyContent = (): Content => ({ messages: [], files: [], entries: [], literatures: [], nested: [] })
