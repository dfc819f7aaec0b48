/*
 * Checks the two forms in which an agent's messages are shared and turns the richer one into
 * snapshot content. Plain text messages need no conversion here, while a record sends its pictures
 * as base64 in one list and its message parts name them by digest. `agentRecordContent` decodes
 * and checks the pictures, stores them, and then swaps digests for artifact ids.
 */
import * as v from 'valibot'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { textUpTo } from '../../http/schemas.ts'
import { sha256 } from '../../store/tokens.ts'
import { digest, largestPictureBytes, mostItems, note, pictureTypes, title } from '../limits.ts'
import { refusal } from '../refusals.ts'
import type { Artifacts } from './artifacts.ts'
import type { Content, SharedPart } from './content.ts'

const role = v.picklist(['user', 'agent'])
const text = v.pipe(v.string(), v.nonEmpty())
/**
 * An empty list is refused as well as one that is too long, so a record needs at least one
 * picture.
 */
const upTo = <Item>(most: number, item: v.GenericSchema<unknown, Item>) =>
  v.pipe(v.array(item), v.minLength(1), v.maxLength(most))

const heading = {
  title,
  note,
  source_context: v.optional(v.strictObject({ conversation_title: title, project_name: v.optional(title) })),
}

export const agentText = v.strictObject({
  schema_version: v.literal('vrd.agent-text-snapshot/v1'),
  ...heading,
  messages: upTo(mostItems, v.strictObject({ role, text })),
})

const part = v.variant('kind', [
  v.strictObject({ kind: v.literal('text'), text }),
  v.strictObject({ kind: v.literal('image'), image_id: digest }),
])

export const agentRecord = v.strictObject({
  schema_version: v.literal('vrd.agent-record-snapshot/v1'),
  ...heading,
  messages: upTo(mostItems, v.strictObject({ role, parts: upTo(200, part) })),
  images: upTo(
    20,
    v.strictObject({ id: digest, name: textUpTo(255), mime_type: v.picklist(pictureTypes), data_base64: text }),
  ),
})

export function agentRecordContent(artifacts: Artifacts, record: v.InferOutput<typeof agentRecord>): Partial<Content> {
  const pictures = record.images.map(({ id, name, mime_type, data_base64 }) => {
    return { id, name, type: mime_type, bytes: Buffer.from(data_base64, 'base64') }
  })
  // Node skips characters that aren't base64 instead of throwing, so this digest check is also
  // what catches garbled data. Both checks run before anything is stored.
  if (pictures.some(({ id, bytes }) => sha256(bytes) !== id)) throw refusal('SHARE_FILE_MISMATCH')
  if (pictures.reduce((sum, { bytes }) => sum + bytes.length, 0) > largestPictureBytes) throw refusal('SHARE_TOO_LARGE')
  const files = pictures.map(picture => artifacts.store(picture, picture.id))

  function sharedPart(sent: v.InferOutput<typeof part>): SharedPart {
    if (sent.kind === 'text') return sent
    const file = files.find(({ content_sha256 }) => content_sha256 === sent.image_id)
    if (!file) throw new HttpRefusal(422, 'REQUEST_INVALID', `body.images lacks ${sent.image_id}`)
    return { kind: 'image', artifact_id: file.artifact_id }
  }

  // The plain text skips pictures: text a, a picture and text b give a and b on two lines, and a
  // message of pictures alone gives an empty text.
  const messages = record.messages.map(({ role, parts }) => ({
    role,
    text: parts.flatMap(sent => (sent.kind === 'text' ? sent.text : [])).join('\n'),
    parts: parts.map(sharedPart),
  }))
  return { messages, files, source_context: record.source_context }
}
