import { HttpRefusal } from '../../http/http-refusal.ts'
import { base } from '../addresses.ts'
import { filesIn } from '../messages/content.ts'
import type { Message } from '../messages/messages.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import type { Attachment } from './attachments.ts'
import type { Previews } from './previews/previews.ts'

interface MessageFile {
  index: number
  attachment: Attachment
}

/** The three places of a file. Clients build none of them, but accept no others. */
export const filePlaces = [
  `${base}/direct-file-grants/:grant`,
  `${base}/research-messages/:messageId/object-refs/:index`,
  `${base}/conversation-features/:kind/:id/messages/:messageId/composition/:index`,
] as const

export function grantIdOf({ id }: Attachment): string {
  return id.replace('collab_file', 'direct_grant')
}

export function fileJson(previews: Previews, message: Message, file: MessageFile) {
  const { attachment } = file
  const place = placeOf(message, file)
  return {
    file_name: attachment.name,
    media_type: attachment.mediaType,
    size_bytes: attachment.sizeBytes,
    content_sha256: attachment.sha256,
    content_path: `${place}/content`,
    preview_path: previews.canMake(attachment) ? `${place}/preview` : undefined,
    download_path: `${place}/download`,
    save_path: `${place}/save-to-drive`,
  }
}

/** The file that a path such as a `content_path` leads to, if the account may read it now. */
export function requireFileAt(dependencies: MessengerRouteDependencies, path: string, accountId: number): Attachment {
  const { attachments, messages } = dependencies
  const place = path.slice(0, path.lastIndexOf('/'))
  const grant = /\/direct_grant_([a-f0-9]{32})$/.exec(place)?.[1]
  const messageId = grant
    ? attachments.findMessageId(`collab_file_${grant}`)
    : /\w*message_[a-f0-9]{32}/.exec(place)?.[0]
  if (!messageId) throw fileGone()
  const message = messages.read(messages.requireReader(messageId, accountId), messageId)
  const file = filesIn(message.parts).find(candidate => placeOf(message, candidate) === place)
  if (!file) throw fileGone()
  return file.attachment
}

export function fileGone(): HttpRefusal {
  return new HttpRefusal(404, 'FILE_NOT_FOUND', '这个文件已不存在。')
}

function placeOf({ id, conversation, form }: Message, { index, attachment }: MessageFile): string {
  if (form === 'composed') {
    return `${base}/conversation-features/${conversation.kind}/${conversation.id}/messages/${id}/composition/${index}`
  }
  return conversation.kind === 'direct'
    ? `${base}/direct-file-grants/${grantIdOf(attachment)}`
    : `${base}/research-messages/${id}/object-refs/${index}`
}
