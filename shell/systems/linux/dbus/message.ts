/*
 * Turns messages into bytes and back. A message is a fixed start of 16 bytes, numbered header
 * fields padded to a multiple of 8, and a body whose types the `signature` field gives. Writing
 * encodes the body first, since the header states its length; reading takes the three pieces in
 * order from a shared stream, so each call must consume exactly one message.
 */
import type { ByteReader } from '../byte-reader.ts'
import { Variant } from './types.ts'
import { ValueReader } from './value-reader.ts'
import { ValueWriter } from './value-writer.ts'

const littleEndian = 0x6c
const protocolVersion = 1
const fixedHeaderBytes = 16
const headerSignature = 'yyyyuua(yv)'

/** On the wire, kinds and fields are numbered from 1 in these orders. */
const kinds = ['call', 'return', 'error', 'signal'] as const
const headerFields = [
  ['path', 'o'],
  ['interface', 's'],
  ['member', 's'],
  ['errorName', 's'],
  ['replySerial', 'u'],
  ['destination', 's'],
  ['sender', 's'],
  ['signature', 'g'],
] as const

export interface Message {
  kind: (typeof kinds)[number] | undefined
  serial: number
  path?: string
  interface?: string
  member?: string
  errorName?: string
  replySerial?: number
  destination?: string
  sender?: string
  signature?: string
  body: unknown[]
}

export function encodeMessage(message: Message): Buffer {
  const body = new ValueWriter().writeAll(message.signature ?? '', message.body).bytes
  // A field's code is its place in the table plus one, so `member` gets 3. Fields that are unset,
  // empty or 0 aren't sent.
  const fields = headerFields.flatMap(([name, type], index) =>
    message[name] ? [[index + 1, new Variant(type, message[name])]] : [],
  )
  const kind = message.kind ? kinds.indexOf(message.kind) + 1 : 0
  const header = [littleEndian, kind, 0, protocolVersion, body.length, message.serial, fields]
  return Buffer.concat([new ValueWriter().writeAll(headerSignature, header).align(8).bytes, body])
}

/** Returns nothing for a message that is written big end first, which only a peer of that kind of processor does. */
export async function readMessage(reader: ByteReader): Promise<Message | undefined> {
  const start = await reader.read(fixedHeaderBytes)
  const readable = start[0] === littleEndian
  const numberAt = (offset: number) => (readable ? start.readUInt32LE(offset) : start.readUInt32BE(offset))
  // The last number of the fixed start is the length of the fields without their padding: 109
  // bytes of fields are read as 112, so that the body starts where it should.
  const header = Buffer.concat([start, await reader.read((numberAt(12) + 7) & ~7)])
  const body = await reader.read(numberAt(4))
  // Returns only after header and body are consumed, so the next read begins at the next message.
  if (!readable) return undefined

  const numbered = new ValueReader(header).readAll(headerSignature).at(-1) as [number, unknown][]
  const fields: Partial<Message> = Object.fromEntries(
    numbered.map(([code, value]) => [headerFields[code - 1]?.[0], value]),
  )
  const values = new ValueReader(body).readAll(fields.signature ?? '')
  return { ...fields, kind: kinds[start.readUInt8(1) - 1], serial: numberAt(8), body: values }
}
