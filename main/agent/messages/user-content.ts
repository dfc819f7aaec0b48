import type { UserMessageRecord } from '../../../common/conversation/index.ts'
import { attachmentLimits, type MessageAttachment } from '../../../common/files/index.ts'
import { textsOfParts } from '../display/item-text.ts'
import { parseAttachmentMarker } from './attachment-copies.ts'

type UserContent = Pick<UserMessageRecord, 'text' | 'attachments'>

/** A message as its writer saw it: from our record of it, or else from the parts that the runtime has kept. */
export function parseUserContent(parts: unknown, root: string, stored?: UserMessageRecord): UserContent {
  if (stored) return { text: stored.text, attachments: structuredClone(stored.attachments) }
  const texts: string[] = []
  const attachments: MessageAttachment[] = []
  for (const text of textsOfParts(parts, 'text')) {
    const attachment = attachments.length < attachmentLimits.count && parseAttachmentMarker(text, root)
    if (attachment) attachments.push(attachment)
    else texts.push(text)
  }
  return { text: texts.join('\n'), attachments }
}
