import type { AttachmentReference } from '../../../common/drafts/index.ts'
import type { LibraryObject, SourceContext } from '../../../common/sharing/index.ts'

interface Heading<Schema extends string> {
  schema_version: Schema
  title: string
  note: string
}

export type Role = 'user' | 'agent'

export interface AgentTextPayload extends Heading<'vrd.agent-text-snapshot/v1'> {
  source_context?: SourceContext
  messages: { role: Role; text: string }[]
}

interface ImageIdentity {
  /** The SHA-256 of its bytes. */
  id: string
  name: string
  mime_type: string
}

export type ShareImage = ImageIdentity & { data_base64: string }
export type StagedImage = ImageIdentity & AttachmentReference

export type AgentPart = { kind: 'text'; text: string } | { kind: 'image'; image_id: string }

export interface AgentRecordPayload<Image> extends Heading<'vrd.agent-record-snapshot/v1'> {
  source_context?: SourceContext
  messages: { role: Role; parts: AgentPart[] }[]
  images: Image[]
}

/** As it is frozen and as it is sent. In between, the outbox holds its images as staged files. */
export type AgentPayload = AgentTextPayload | AgentRecordPayload<ShareImage>

export interface LocalEntry {
  id: string
  /** Begins with the name of what the user chose. */
  path: string
  kind: 'file' | 'directory'
  size_bytes: number
  content_sha256: string | null
}

export interface LocalFilesPayload extends Heading<'vrd.local-files-snapshot/v1'> {
  entries: LocalEntry[]
  /** Stays in the outbox. */
  files: { id: string; chunks: AttachmentReference[] }[]
}

export interface LibraryPayload extends Heading<'vrd.library-objects/v1'> {
  objects: LibraryObject[]
  entry_ids: string[]
  revision: string
}

export interface MessagesPayload<Schema extends string> extends Heading<Schema> {
  thread_id: string
  message_ids: string[]
  revision: string
}

export type MergedPayload = MessagesPayload<'vrd.direct-record/v1'>
export type ForwardPayload = MessagesPayload<'vrd.direct-forward/v1'>

export type SnapshotPayload =
  AgentTextPayload | AgentRecordPayload<StagedImage> | LocalFilesPayload | LibraryPayload | MergedPayload

export type StoredPayload = SnapshotPayload | ForwardPayload

export type FrozenPayload = Exclude<StoredPayload, AgentRecordPayload<StagedImage>> | AgentPayload

/** What is left of a payload that gives back its staged files. */
export function withoutStagedFiles(payload: StoredPayload): { payload: StoredPayload; staged: AttachmentReference[] } {
  if ('files' in payload) {
    return { payload: { ...payload, files: [] }, staged: payload.files.flatMap(({ chunks }) => chunks) }
  }
  if ('images' in payload) return { payload: { ...payload, images: [] }, staged: payload.images }
  return { payload, staged: [] }
}

/** The snapshots of all other payloads are made in steps, and hold files. */
export const isAgentPayload = ({ schema_version }: Heading<string>) => schema_version.startsWith('vrd.agent-')
