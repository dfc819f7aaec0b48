/**
 * Defines the three shapes of a reply and builds them. A reply holds its body whole, as events or
 * as chunks, and `deliver` tells which by the property that is present. Headers given to a builder
 * override its content type.
 */
export type ReplyHeaders = Record<string, string>

export interface WholeReply {
  status: number
  headers: ReplyHeaders
  body: Buffer
}

/** Server-sent events; each text is one whole event. */
export interface StreamReply {
  status: number
  headers: ReplyHeaders
  events: AsyncIterable<string>
}

/** A body of known length that is read while it is sent. */
interface ChunkedReply {
  status: number
  headers: ReplyHeaders
  chunks: AsyncIterable<Buffer>
}

export type Reply = WholeReply | StreamReply | ChunkedReply

/**
 * `value` must not be `undefined`: it has no JSON text, and `Buffer.from` would throw.
 */
export function json(value: unknown, status = 200, headers: ReplyHeaders = {}): WholeReply {
  return {
    status,
    headers: { 'content-type': 'application/json', ...headers },
    body: Buffer.from(JSON.stringify(value)),
  }
}

export function content(type: string, body: string | Uint8Array, headers: ReplyHeaders = {}): WholeReply {
  return { status: 200, headers: { 'content-type': type, ...headers }, body: Buffer.from(body) }
}

/**
 * The size goes out as content-length before any chunk is read, so it must equal the bytes that
 * the chunks add up to.
 */
export function chunked(type: string, sizeBytes: number, chunks: AsyncIterable<Buffer>): ChunkedReply {
  return { status: 200, headers: { 'content-type': type, 'content-length': String(sizeBytes) }, chunks }
}

export function eventStream(events: AsyncIterable<string>, headers: ReplyHeaders = {}): StreamReply {
  return { status: 200, headers: { 'content-type': 'text/event-stream', ...headers }, events }
}
