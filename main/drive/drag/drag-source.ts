/*
 * Turns an unchecked value into one of two known shapes, a file of a project or an attachment of a
 * message, and refuses everything else as invalid input. Each shape is built anew from checked
 * fields, so extra fields are dropped and the result can serve as part of a key.
 */
import type { AttachmentDragSource, ProjectDragSource } from '../../../common/drive/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isIntegerBetween, isTextBetween, matches } from '../../../lib/pure/records.ts'

export type AttachmentSource = Required<AttachmentDragSource>
export type CheckedSource = ProjectDragSource | AttachmentSource

const idForms = {
  direct: { conversation: /^direct_thread_[0-9a-f]{32}$/, message: /^direct_message_[0-9a-f]{32}$/ },
  group: { conversation: /^group_[0-9a-f]{32}$/, message: /^message_[0-9a-f]{32}$/ },
}

/** Returns the known fields in one order, so that equal sources have equal JSON. */
export function readDragSource(source: unknown): CheckedSource {
  const fields = fieldsOf(source)
  if (fields.kind === 'project-file') return readProjectSource(fields)
  if (fields.kind === 'collaboration-file') return readAttachmentSource(fields)
  throw invalidInput('无效的文件来源。')
}

function readProjectSource({ projectId, relativePath }: Record<string, unknown>): ProjectDragSource {
  if (!isTextBetween(projectId, 1, 512) || !isTextBetween(relativePath, 1, 4096)) throw invalidInput('无效的项目文件。')
  return { kind: 'project-file', projectId, relativePath }
}

function readAttachmentSource(fields: Record<string, unknown>): AttachmentSource {
  // Only a missing index becomes 0, so a source without one and a source with 0 are the same
  // attachment and share one preparation.
  const { conversationKind, conversationId, messageId, fileRefIndex = 0 } = fields
  // The kind must be checked first, because it picks the entry of `idForms`. A direct conversation
  // whose id begins with `group_` is therefore refused.
  if (
    (conversationKind !== 'direct' && conversationKind !== 'group') ||
    !matches(conversationId, idForms[conversationKind].conversation) ||
    !matches(messageId, idForms[conversationKind].message) ||
    !isIntegerBetween(fileRefIndex, 0, 999)
  ) {
    throw invalidInput('无效的协作文件。')
  }
  return { kind: 'collaboration-file', conversationKind, conversationId, messageId, fileRefIndex }
}

export function isOfMessage(source: CheckedSource, messageId: string): boolean {
  return source.kind === 'collaboration-file' && source.messageId === messageId
}
