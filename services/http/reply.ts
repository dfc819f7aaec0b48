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

export type Reply = WholeReply | StreamReply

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

export function eventStream(events: AsyncIterable<string>, headers: ReplyHeaders = {}): StreamReply {
  return { status: 200, headers: { 'content-type': 'text/event-stream', ...headers }, events }
}
