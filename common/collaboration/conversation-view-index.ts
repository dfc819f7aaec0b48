import * as v from 'valibot'
import { isRecord } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'

/** Of one kept conversation view, and also of all of an account's together. */
export const collaborationViewBytesLimit = 32 * MiB

/** Only this many of a view's newest messages have metadata. */
export const metadataLimit = 700

const text = v.string()
const integer = v.pipe(v.number(), v.safeInteger())

const replySchema = v.object({
  message_id: text,
  available: v.boolean(),
  author: v.optional(text),
  summary: v.optional(text),
  pending: v.optional(v.boolean()),
  sequence_no: v.optional(integer),
  /** Only a hint, in whatever form. */
  has_images: v.optional(v.unknown()),
  image: v.optional(
    v.object({ file_name: text, media_type: text, content_path: text, preview_path: v.optional(text) }),
  ),
})

export const messageMetadataSchema = v.object({
  message_id: v.pipe(text, v.nonEmpty(), v.maxLength(256)),
  discussion_count: v.pipe(integer, v.minValue(0)),
  reply: v.nullable(replySchema),
  pin: v.optional(v.object({ pinned: v.boolean(), revision: integer, can_unpin: v.boolean() })),
  discussion_latest: v.nullish(v.object({ author: text, body: text })),
})

export type ReplyPreview = v.InferOutput<typeof replySchema>
export type MessageMetadata = v.InferOutput<typeof messageMetadataSchema>

/** What is shown around each message of a view, by the message's id. */
export type ConversationViewIndex = Record<string, MessageMetadata>

export function isConversationViewIndex(value: unknown): value is ConversationViewIndex {
  if (!isRecord(value)) return false
  const entries = Object.entries(value)
  return (
    entries.length <= metadataLimit &&
    entries.every(([id, entry]) => v.is(messageMetadataSchema, entry) && entry.message_id === id)
  )
}

/** A recalled message must not live on in the quotations of it. */
export function forgetRecalledMessages(
  metadata: ConversationViewIndex,
  recalled: { has(messageId: string): boolean },
): ConversationViewIndex {
  function forget(entry: MessageMetadata): MessageMetadata {
    const { message_id, reply } = entry
    if (recalled.has(message_id)) return { message_id, reply: null, discussion_count: 0 }
    if (!reply || !recalled.has(reply.message_id)) return entry
    return { ...entry, reply: { message_id: reply.message_id, available: false } }
  }
  return Object.fromEntries(Object.entries(metadata).map(([id, entry]) => [id, forget(entry)]))
}
