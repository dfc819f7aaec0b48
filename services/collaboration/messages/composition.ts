/*
 * Checks what a client sends as a composed message and resolves its parts into what is stored.
 * composedMessage judges the request by itself: shape, length, number of stickers and files,
 * repeats. resolvePart needs the sender and the services, because it looks up the file or sticker
 * that a part names.
 */
import * as v from 'valibot'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { integerIn, textUpTo } from '../../http/schemas.ts'
import { anyMessageId, idOf } from '../addresses.ts'
import type { Member } from '../conversations/conversations.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import type { Part } from './content.ts'
import { isShortEnough, mentions, tooLong, writtenText } from './written-text.ts'

const sentPart = v.variant('kind', [
  v.strictObject({ kind: v.literal('text'), text: writtenText }),
  v.strictObject({
    kind: v.literal('sticker'),
    pack_id: textUpTo(100),
    pack_version: integerIn(1),
    sticker_id: textUpTo(100),
  }),
  v.strictObject({ kind: v.picklist(['image', 'file']), binding_id: idOf('collab_file') }),
])

type SentPart = v.InferOutput<typeof sentPart>

const stickersIn = (parts: SentPart[]) => parts.filter(part => part.kind === 'sticker')
/**
 * Parts without text count as empty, so the length limit applies to all texts of the message
 * together.
 */
const textIn = (parts: SentPart[]) => parts.map(part => (part.kind === 'text' ? part.text : '')).join('')
const bindingsIn = (parts: SentPart[]) => parts.flatMap(part => ('binding_id' in part ? part.binding_id : []))

/**
 * Stickers and files share the limit of 30: with six stickers, 24 files still fit.
 */
const sentParts = v.pipe(
  v.array(sentPart),
  v.minLength(1),
  v.maxLength(61),
  v.check(parts => isShortEnough(textIn(parts)), tooLong),
  v.check(parts => stickersIn(parts).length <= 6, 'must have at most 6 stickers'),
  v.check(
    parts => stickersIn(parts).length + bindingsIn(parts).length <= 30,
    'must have at most 30 files and stickers',
  ),
  v.check(parts => new Set(bindingsIn(parts)).size === bindingsIn(parts).length, 'must name each file once'),
)

/**
 * The comparison with 0 is made before `===`, so two booleans are compared. A sticker without a
 * version gives false === true and is refused, as is a version without a sticker.
 */
export const composedMessage = v.pipe(
  v.strictObject({
    schema_version: v.optional(v.literal('virconnect.composed-message/v2')),
    parts: sentParts,
    reply_to_message_id: v.nullable(anyMessageId),
    mentioned_principal_ids: mentions,
  }),
  v.check(
    ({ schema_version, parts }) => (schema_version !== undefined) === stickersIn(parts).length > 0,
    'must have a schema_version if, and only if, it has a sticker',
  ),
)

export function resolvePart(dependencies: MessengerRouteDependencies, sender: Member, part: SentPart): Part {
  const { attachments, capabilities, stickerPack } = dependencies
  if (part.kind === 'text') return part
  if (part.kind === 'sticker') {
    capabilities.require('official_stickers')
    return { kind: part.kind, sticker: stickerPack.require(part) }
  }
  // Refuses a file that was already sent, and one that another member uploaded or that belongs to
  // another conversation.
  const attachment = attachments.requireUnsent(sender, part.binding_id)
  // The check goes one way: a picture may be sent as a 'file', but another file can't be sent as
  // an 'image'.
  if (part.kind === 'image' && attachment.category !== 'image') {
    throw new HttpRefusal(422, 'PART_NOT_IMAGE', '这个附件不是图片。')
  }
  return { kind: part.kind, attachment }
}
