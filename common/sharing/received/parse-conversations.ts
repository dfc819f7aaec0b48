/*
 * Turns the raw conversations of a received share into typed ones, or throws at the first thing
 * that doesn't fit. One Reading goes down from conversation to message to part, so the totals run
 * across the whole share and not per conversation. Which fields survive depends on the source
 * kind. Objects are built anew from checked fields, so unexpected ones are dropped.
 */
import { fieldsOf, isIntegerBetween, isTextBetween, matches } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { isTimeText } from '../share-expiry.ts'
import type { ReceivedConversation, ReceivedMessage, ReceivedPart, ReceivedSourceKind } from './received-share.ts'

interface Reading {
  kind: ReceivedSourceKind | undefined
  /** By artifact id, and as received: they are checked after the conversations. */
  files: Map<unknown, Record<string, unknown>>
  /**
   * Both counters only grow while parsing, and the limits are compared with the running totals.
   */
  messages: number
  characters: number
}

const tooLong = '分享记录超过预览范围'

export function parseConversations(
  conversations: readonly unknown[],
  kind: ReceivedSourceKind | undefined,
  files: readonly unknown[],
): ReceivedConversation[] {
  // Of two with one id, the first counts, as it does for whoever shows it.
  const byId = new Map(
    files
      .map(fieldsOf)
      .toReversed()
      .map(file => [file.artifact_id, file]),
  )
  const reading: Reading = { kind, files: byId, messages: 0, characters: 0 }
  return conversations.map(conversation => {
    const { title, messages } = fieldsOf(conversation)
    if (typeof title !== 'string' || !Array.isArray(messages)) throw new Error('分享记录无效')
    reading.characters += title.length
    return { title, messages: messages.map(message => parseMessage(fieldsOf(message), reading)) }
  })
}

function parseMessage(message: Record<string, unknown>, reading: Reading): ReceivedMessage {
  // The fields are still unknown here; the checks below narrow them before they are copied.
  const { role, text, author, created_at, parts } = message
  const { kind } = reading
  if ((role !== 'user' && role !== 'agent') || typeof text !== 'string') throw new Error('分享消息无效')
  reading.messages += 1
  reading.characters += text.length
  // The title and the text are already counted, so a long title can make the first message fail. A
  // total exactly at the limit passes, and message 501 throws.
  if (reading.messages > 500 || reading.characters > (kind === 'vrd_agent_record' ? 4 : 2) * MiB) {
    throw new Error(tooLong)
  }
  if (kind === 'vrd_agent_record') return { role, text, parts: parseParts(parts, reading) }
  // For the other kinds, and without a kind, any parts received are ignored without an error.
  if (kind !== 'vrd_direct_record') return { role, text }
  if (!isTextBetween(author, 0, 240) || !isTimeText(created_at)) throw new Error('分享来源信息无效')
  return { role, text, author, created_at, parts: parseParts(parts, reading) }
}

function parseParts(received: unknown, reading: Reading): ReceivedPart[] {
  // A kind that has parts needs at least one in each message, so an empty list is refused as well
  // as a missing one.
  if (!Array.isArray(received) || !isIntegerBetween(received.length, 1, 200)) throw new Error('分享内容块无效')
  const parts = received.map(part => parsePart(fieldsOf(part), reading))
  for (const part of parts) reading.characters += part.kind === 'text' ? part.text.length : 0
  if (reading.characters > 4 * MiB) throw new Error(tooLong)
  return parts
}

function parsePart({ kind, text, artifact_id, index, title }: Record<string, unknown>, reading: Reading): ReceivedPart {
  const isDirect = reading.kind === 'vrd_direct_record'
  // Empty text falls through to the throw at the end, so a text part that is returned has content.
  if (kind === 'text' && typeof text === 'string' && text) return { kind, text }
  if (kind === 'record' && isDirect && isIntegerBetween(index, 0, 99) && isTextBetween(title, 0, 4000)) {
    return { kind, index, title }
  }
  if (typeof artifact_id === 'string') {
    const file = reading.files.get(artifact_id)
    // The type comes from the file's own record, not from the part. A file listed as
    // `image/svg+xml` can't be shown as an image and throws.
    if (kind === 'image' && matches(file?.mime_type, /^image\/(png|jpeg|gif|webp)$/)) return { kind, artifact_id }
    if (kind === 'file' && isDirect && file) return { kind, artifact_id }
  }
  throw new Error('分享图片引用无效')
}
