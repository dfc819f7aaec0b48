/*
 * Turns a stored message into the JSON that clients receive. messageJson writes the common fields
 * and those that name the conversation, then adds what contentJson chooses by recall and form.
 * Direct and group conversations use different fields for their place and for a lone file, so the
 * kind of conversation is tested in both spots.
 */
import { isoTime } from '../../store/durations.ts'
import type { Attachment } from '../files/attachments.ts'
import { fileJson, grantIdOf } from '../files/file-paths.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import { filesIn, type Part } from './content.ts'
import type { Message } from './messages.ts'

export function messageJson(dependencies: MessengerRouteDependencies, message: Message) {
  const { id, conversation, sequence, senderId, sentAt, recalledAt, replyTo, forwardedFrom } = message
  // Clients take any message with `object_refs` for a group's, even when the list is empty.
  const place =
    conversation.kind === 'direct'
      ? { thread_id: conversation.id }
      : { group_id: conversation.id, object_refs: [], object_ref_actions: [] }
  // The content is spread last on purpose: for a lone file in a group, its object_refs and
  // object_ref_actions replace the empty lists from `place`.
  return {
    message_id: id,
    ...place,
    sender_principal_id: dependencies.accounts.read(senderId).principalId,
    sequence_no: sequence,
    created_at: isoTime(sentAt),
    recalled: recalledAt !== null,
    recalled_at: recalledAt === null ? null : isoTime(recalledAt),
    reply_to_message_id: replyTo,
    ...(forwardedFrom && {
      forwarded_from: { author: forwardedFrom.author, created_at: isoTime(forwardedFrom.sentAt) },
    }),
    ...contentJson(dependencies, message),
  }
}

/**
 * The recall is tested before the form, because a recall empties the text but leaves the form. A
 * recalled card would otherwise go out as a share_card with an empty body.
 */
function contentJson(dependencies: MessengerRouteDependencies, message: Message) {
  if (message.recalledAt !== null) return { message_type: 'recalled', body: null }
  const [file] = filesIn(message.parts)
  if (message.form === 'file' && file) return loneFileJson(dependencies, message, file.attachment)
  if (message.form === 'text') return { message_type: 'text', body: message.text }
  if (message.form === 'card') {
    return { message_type: 'share_card', body: message.text, share_delivery_id: message.deliveryId }
  }
  // What is left is a composed message. It has the type 'text' too, and `composition` tells it
  // apart.
  const parts = message.parts.map((part, index) => partJson(dependencies, message, part, index))
  return { message_type: 'text', body: message.text, composition: { conversation_id: message.conversation.id, parts } }
}

/**
 * The index is 0 because storedForm keeps a lone file as the single part of its message.
 */
function loneFileJson({ previews }: MessengerRouteDependencies, message: Message, attachment: Attachment) {
  const file = fileJson(previews, message, { index: 0, attachment })
  const reference = { safe_title: attachment.name, safe_summary: null }
  if (message.conversation.kind === 'direct') {
    return { message_type: 'file', body: null, object_ref: reference, file_grant_id: grantIdOf(attachment), ...file }
  }
  // In a group, other image types go out as files: 'image/svg+xml' doesn't match and gets its name
  // as the body.
  const isPicture = /^image\/(png|jpeg|webp|gif)$/.test(attachment.mediaType)
  return {
    message_type: isPicture ? 'image' : 'file',
    body: isPicture ? null : attachment.name,
    object_refs: [reference],
    object_ref_actions: [{ ref_index: 0, ...file }],
  }
}

/**
 * The index counts all parts, texts included, and is the one under which the file was bound. After
 * one text, a picture has part_index 1.
 */
function partJson({ previews }: MessengerRouteDependencies, message: Message, part: Part, index: number) {
  if (part.kind === 'text') return part
  if (part.kind === 'sticker') return { kind: part.kind, ...part.sticker }
  return { kind: part.kind, part_index: index, ...fileJson(previews, message, { index, attachment: part.attachment }) }
}
