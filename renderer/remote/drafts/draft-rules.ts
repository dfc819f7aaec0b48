import type { AgentEffort } from '../../../common/settings/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { CloudAttachment } from '../client/index.ts'

export type CloudPermission = 'workspace' | 'workspace_auto' | 'read_only'

export interface ComposerSettings {
  effort: AgentEffort
  permission: CloudPermission
}

export interface CloudAttachmentEntry {
  /** Also the id of its upload, so that a retry is the same upload. */
  key: string
  name: string
  size: number
  /** Absent in one that came back from a message. */
  file?: File
  /** A `task` input can be uploaded while the computer is stopped. */
  staging?: 'task' | 'session'
  value?: CloudAttachment
  error?: string
}

/** What the composer of one cloud session holds. */
export interface CloudDraft {
  text: string
  settings?: ComposerSettings
  files: CloudAttachmentEntry[]
}

export interface CloudMessage {
  text: string
  attachments: CloudAttachment[]
}

export const emptyDraft: CloudDraft = { text: '', files: [] }
export const maxAttachments = 8
export const maxAttachmentBytes = 20 * MiB
const maxMessageBytes = 40 * MiB
export const uploadPausedText = '上传已暂停，点击重试'

export const isUploading = ({ value, error }: CloudAttachmentEntry): boolean => !value && !error

export const hasInput = ({ text, files }: CloudDraft): boolean => text !== '' || files.length > 0

export function fitsIntoMessage(present: { size: number }[], added: { size: number }[]): boolean {
  const all = [...present, ...added]
  return (
    all.length <= maxAttachments &&
    added.every(({ size }) => size > 0 && size <= maxAttachmentBytes) &&
    all.reduce((sum, { size }) => sum + size, 0) <= maxMessageBytes
  )
}

export function messageIn({ text, files }: CloudDraft): CloudMessage {
  return { text: text.trim(), attachments: files.flatMap(({ value }) => value ?? []) }
}

/**
 * A text that has been changed since is the beginning of another message, and stays. `composed` is the composer's text
 * as it was sent a moment ago: what is behind it by now was typed for the next message.
 */
export function withoutMessage(draft: CloudDraft, message: CloudMessage, composed = ''): CloudDraft {
  const { text, attachments } = message
  const rest = draft.text.startsWith(composed) ? draft.text.slice(composed.length) : draft.text
  return {
    ...draft,
    text: draft.text.trim() === text ? '' : rest,
    files: draft.files.filter(({ value }) => !attachments.some(({ id }) => id === value?.id)),
  }
}

/** It goes in front of what has been typed since. A second time changes nothing. */
export function withMessageBack(draft: CloudDraft, { text, attachments }: CloudMessage): CloudDraft {
  const isThere = draft.text === text || draft.text.startsWith(`${text}\n\n`)
  const missing = attachments.filter(({ id }) => !draft.files.some(({ value }) => value?.id === id))
  return {
    ...draft,
    text: isThere ? draft.text : [text, draft.text].filter(Boolean).join('\n\n'),
    files: [...draft.files, ...missing.map(value => ({ key: value.id, name: value.name, size: value.size, value }))],
  }
}

/** The text goes behind the one that is there. */
export function joinedBy(draft: CloudDraft, added: CloudDraft): CloudDraft {
  return { ...filledUp(draft, added), text: [draft.text, added.text].filter(Boolean).join('\n') }
}

/** Each part of `draft` that is empty is taken from `other`. */
export function filledUp(draft: CloudDraft, other: CloudDraft): CloudDraft {
  return {
    text: draft.text || other.text,
    settings: draft.settings ?? other.settings,
    files: draft.files.length > 0 ? draft.files : other.files,
  }
}
