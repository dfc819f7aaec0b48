import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import { Refusal } from './refusal.ts'

/** A request as it arrived, before any route has judged it. */
export interface ReceivedRequest {
  method: string
  /** As it was sent: nothing is decoded or resolved. */
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
}

export const KIB = 1024
export const MIB = 1024 * KIB

/** No route takes more; most take far less. */
const LARGEST_BODY_BYTES = 129 * MIB

export async function receive(message: IncomingMessage): Promise<ReceivedRequest> {
  const [path = '', ...query] = (message.url ?? '').split('?')
  const chunks: Buffer[] = []
  let size = 0
  // What is too much is read and dropped: a sender that is cut off never sees the refusal.
  for await (const chunk of message) {
    size += chunk.length
    if (size <= LARGEST_BODY_BYTES) chunks.push(chunk)
  }
  if (size > LARGEST_BODY_BYTES) throw tooLarge(LARGEST_BODY_BYTES)
  return {
    method: message.method ?? '',
    path,
    query: new URLSearchParams(query.join('?')),
    headers: message.headers,
    body: Buffer.concat(chunks),
  }
}

export function tooLarge(limitBytes: number): Refusal {
  return new Refusal(413, 'BODY_TOO_LARGE', `The body may have at most ${limitBytes} bytes`)
}
