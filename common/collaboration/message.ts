import * as v from 'valibot'

const text = v.string()
const maybeText = v.nullish(text)
const finite = v.pipe(v.number(), v.finite())

/** How a file is described wherever it stands: on a direct message, an action or a part. */
const fileFields = {
  file_name: maybeText,
  media_type: maybeText,
  size_bytes: v.nullish(finite),
  content_path: maybeText,
  preview_path: maybeText,
  download_path: maybeText,
  save_path: maybeText,
}

const filePartSchema = v.object({ kind: v.picklist(['image', 'file']), part_index: finite, ...fileFields })

const stickerPartSchema = v.object({
  kind: v.literal('sticker'),
  pack_id: text,
  pack_version: v.union([text, finite]),
  sticker_id: text,
  label: maybeText,
  asset_digest: maybeText,
  unavailable: v.nullish(v.boolean()),
})

const partSchema = v.union([v.object({ kind: v.literal('text'), text }), stickerPartSchema, filePartSchema])
const objectRefSchema = v.object({ safe_title: maybeText, safe_summary: maybeText })
export const objectRefActionSchema = v.object({ ref_index: v.nullish(finite), ...fileFields })

export const messageSchema = v.object({
  message_id: text,
  sequence_no: finite,
  sender_principal_id: text,
  created_at: text,
  /** `text`, `file`, `image`, `share_card`, `recalled`, and whatever the service adds. */
  message_type: text,
  thread_id: maybeText,
  body: maybeText,
  recalled: v.nullish(v.boolean()),
  recalled_at: maybeText,
  reply_to_message_id: maybeText,
  composition: v.nullish(v.object({ conversation_id: maybeText, parts: v.array(partSchema) })),
  object_ref: v.nullish(objectRefSchema),
  /** Only a group's messages have this field. */
  object_refs: v.optional(v.array(objectRefSchema)),
  object_ref_actions: v.nullish(v.array(objectRefActionSchema)),
  share_delivery_id: maybeText,
  forwarded_from: v.nullish(v.object({ author: maybeText, created_at: maybeText })),
  file_grant_id: maybeText,
  ...fileFields,
})

export const messagePageSchema = v.object({
  items: v.array(messageSchema),
  older_cursor: maybeText,
  /** Up to here the newest end is complete. A service without sequence paging leaves it out. */
  next_since_sequence: v.optional(finite),
  has_more: v.optional(v.boolean()),
  next_cursor: maybeText,
  latest_sequence: v.nullish(finite),
  last_read_sequence: v.nullish(finite),
  unread_count: v.nullish(finite),
})

/** Never changed in place: a message that stays the same stays the same object. */
export type CollaborationMessage = v.InferOutput<typeof messageSchema>
export type MessagePage = v.InferOutput<typeof messagePageSchema>
export type CompositionPart = v.InferOutput<typeof partSchema>
export type FilePart = v.InferOutput<typeof filePartSchema>
export type StickerPart = v.InferOutput<typeof stickerPartSchema>
export type ObjectRef = v.InferOutput<typeof objectRefSchema>
export type ObjectRefAction = v.InferOutput<typeof objectRefActionSchema>

export function isRecalled(message: Pick<CollaborationMessage, 'recalled' | 'message_type'>): boolean {
  return message.recalled === true || message.message_type === 'recalled'
}
