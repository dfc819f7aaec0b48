/*
 * Finds in the service's reply the message that a drag came from, and reads from it where and how
 * its attachment is downloaded. `contextPath` names the request, `readFileMessage` takes its
 * reply, and `readAttachmentReference` takes the message found. Fields are treated as unknown
 * until checked, and a reference is returned only if its path has the expected form.
 */
import type { BusinessReply } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf, isIntegerBetween, matches } from '../../../lib/pure/records.ts'
import { parseJsonBytes } from '../../account/index.ts'
import type { AttachmentSource } from './drag-source.ts'

export interface AttachmentReference {
  downloadPath: string
  sizeBytes?: number
  /** As the service declares it. Anything but the lower-case hexadecimal digest fails the download. */
  sha256?: unknown
  fallbackName: string
}

type Fields = Record<string, unknown>

const root = '/api/v1/collaboration'
/**
 * The grant's id can't be known beforehand, so only its characters and length are checked. The
 * anchors keep out longer paths and queries.
 */
const directDownload = new RegExp(`^${root}/direct-file-grants/[\\w-]{1,160}/download$`)

export const unavailable = (message: string) => new DesktopError('FILE_UNAVAILABLE', message)

/**
 * Anything but an array becomes an empty list, so lookups in it find nothing instead of throwing.
 */
const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])

export function contextPath({ conversationKind, conversationId, messageId }: AttachmentSource): string {
  return `/v1/collaboration/conversation-features/${conversationKind}/${conversationId}/messages/${messageId}/context`
}

/** The message, if it still has a file. `onGone` is called before the failure when that is known not to be so. */
export function readFileMessage({ status, bytes }: BusinessReply, messageId: string, onGone: () => void): Fields {
  const context = status === 200 ? parseJsonBytes(bytes) : undefined
  // Only these two statuses count as the message being gone. A status such as 500 fails the same
  // way below but says nothing of the message, so `onGone` is not called.
  if (status === 403 || status === 404) onGone()
  if (context === undefined) throw unavailable('原消息已失效或没有访问权限。')
  const message = listOf(fieldsOf(context).items).find(item => item.message_id === messageId)
  if (message && !message.recalled && matches(message.message_type, /^(file|image)$/)) return message
  // The context was readable, but the message is not in it, is recalled or is of another type.
  onGone()
  throw unavailable('原消息已撤回或没有可拖出的文件。')
}

export function readAttachmentReference(message: Fields, source: AttachmentSource): AttachmentReference {
  const { conversationKind, messageId, fileRefIndex: index } = source
  const isDirect = conversationKind === 'direct'
  // A direct message is its own single reference, so only index 0 finds it. Any other index gives
  // undefined, and then fails for want of a path.
  const reference = isDirect
    ? [message][index]
    : listOf(message.object_ref_actions).find(action => action.ref_index === index)
  const { download_path: downloadPath, size_bytes, content_sha256, file_name } = reference ?? {}
  if (typeof downloadPath !== 'string') throw unavailable('此附件没有下载权限。')
  // For a group the path follows from the source, so the service's path must equal it exactly and
  // can't lead to another message's file.
  const groupDownload = `${root}/research-messages/${messageId}/object-refs/${index}/download`
  if (isDirect ? !directDownload.test(downloadPath) : downloadPath !== groupDownload)
    throw unavailable('附件下载引用无效。')
  // A size that is no integer from 0 up is treated as undeclared. The name is the first non-empty
  // one of the file's name and the object's title, or else a fixed word.
  return {
    downloadPath,
    sizeBytes: isIntegerBetween(size_bytes, 0) ? size_bytes : undefined,
    sha256: content_sha256 ?? undefined,
    fallbackName:
      [file_name, listOf(message.object_refs)[index]?.safe_title].find(name => matches(name, /./)) ?? 'attachment',
  }
}
