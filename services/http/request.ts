import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import { HttpRefusal } from './http-refusal.ts'

/** A request as it arrived, before any route has judged it. */
export interface ReceivedRequest {
  method: string
  /** As it was sent: nothing is decoded or resolved. */
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
}

export const kib = 1024
export const mib = 1024 * kib

/** No route takes more; most take far less. */
const largestBodyBytes = 129 * mib

export async function receive(message: IncomingMessage): Promise<ReceivedRequest> {
  const chunks: Buffer[] = []
  let size = 0
  // What is too much is read and dropped: a sender that is cut off never sees the refusal.
  for await (const chunk of message) {
    size += chunk.length
    if (size <= largestBodyBytes) chunks.push(chunk)
  }
  if (size > largestBodyBytes) throw tooLarge(largestBodyBytes)
  return { ...headOf(message), body: Buffer.concat(chunks) }
}

/** The request with its body left unread. */
export function headOf(message: IncomingMessage): ReceivedRequest {
  const [path = '', ...query] = (message.url ?? '').split('?')
  return {
    method: message.method ?? '',
    path,
    query: new URLSearchParams(query.join('?')),
    headers: message.headers,
    body: Buffer.alloc(0),
  }
}

export function tooLarge(limitBytes: number): HttpRefusal {
  return new HttpRefusal(413, 'BODY_TOO_LARGE', `The body may have at most ${limitBytes} bytes`)
}
