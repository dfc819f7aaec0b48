/*
 * Sends texts, stickers and files as one message. It first asks what the service offers, so a
 * refusal comes before any upload, then uploads the missing files and finally posts the parts in
 * their order. The bindings are written into the `message` object that the caller passed, so a
 * retry has to use that same object, or one with its `uploads`, to skip finished files.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import { type CollaborationMessage, messageSchema, type StickerPart } from '../../../common/collaboration/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { CollaborationApi } from './collaboration-api.ts'
import { conversationFeaturesPath, formOf, writeService } from './requests.ts'

interface ComposedFilePart {
  kind: 'image' | 'file'
  clientId: string
  /** Its place in the message. */
  index: number
  file: File
}

export type ComposedPart =
  | { kind: 'text'; body: string }
  | { kind: 'sticker'; sticker: Pick<StickerPart, 'kind' | 'pack_id' | 'pack_version' | 'sticker_id'> }
  | ComposedFilePart

export interface ComposedMessage {
  /**
   * Goes with every request made for this message, from the bootstrap to the final post.
   */
  accountRevision: number
  parts: ComposedPart[]
  /** The binding of each file that is on the service already, by its `clientId`. Replaced after each upload. */
  uploads?: Record<string, string>
  replyTo?: string
  mentionedPrincipalIds?: string[]
}

/** A repeat with the same message and key uploads nothing twice and makes no second message. */
export async function sendComposedMessage(
  conversation: ConversationRef,
  message: ComposedMessage,
  key: string,
  afterUpload?: () => Promise<unknown>,
  signal?: AbortSignal,
): Promise<CollaborationMessage> {
  const { accountRevision: revision } = message
  const base = conversationFeaturesPath(conversation)
  const hasSticker = message.parts.some(part => part.kind === 'sticker')
  const offered = await CollaborationApi.bootstrap({ revision, signal })
  if (hasSticker && !offered.official_stickers) throw new Error('VL 表情服务暂未开通，草稿已保留。')
  if (!offered.composed_messages) throw new Error('图文发送暂未开通，内容已保留，请稍后重试。')

  // The file at index 1 of a message with the key 'unit' is sent with 'unit:upload:1'. The index
  // must therefore stay the same between tries, or a repeated upload would look like a new one.
  async function upload({ clientId, index, file }: ComposedFilePart): Promise<string> {
    const options = { revision, key: `${key}:upload:${index}`, signal }
    const receipt = await writeService(v.unknown(), 'post', `${base}/composition-files`, formOf({ file }), options)
    const { binding_id: binding } = fieldsOf(receipt)
    if (!matches(binding, /^collab_file_[0-9a-f]{32}$/)) throw new Error('附件上传回执无效，请重试。')
    // Recorded before `afterUpload` runs, so a failure there doesn't cost the finished upload.
    message.uploads = { ...message.uploads, [clientId]: binding }
    await afterUpload?.()
    return binding
  }

  const parts: object[] = []
  // Files are uploaded one after another. The first failure or abort ends the loop, and no message
  // is posted.
  for (const part of message.parts) {
    if (part.kind === 'sticker') parts.push(part.sticker)
    else if (part.kind === 'text') parts.push({ kind: 'text', text: part.body })
    else parts.push({ kind: part.kind, binding_id: message.uploads?.[part.clientId] ?? (await upload(part)) })
  }
  const body = {
    ...(hasSticker && { schema_version: 'virconnect.composed-message/v2' }),
    parts,
    reply_to_message_id: message.replyTo ?? null,
    mentioned_principal_ids: message.mentionedPrincipalIds ?? [],
  }
  return writeService(messageSchema, 'post', `${base}/composed-messages`, body, { revision, key, signal })
}
