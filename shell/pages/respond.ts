import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { PageResponse } from '../interface/pages.ts'

type Answer = Omit<PageResponse, 'type'> & { headers?: OutgoingHttpHeaders }

/** Never rejects. The signal aborts when the page no longer waits for the answer. */
export async function respond(response: ServerResponse, find: (signal: AbortSignal) => Promise<Answer>): Promise<void> {
  const abandoned = new AbortController()
  response.on('close', () => response.writableFinished || abandoned.abort())
  try {
    const { status, headers, body = '' } = await find(abandoned.signal)
    response.writeHead(status, headers)
    if (typeof body === 'string' || body instanceof Uint8Array) response.end(body)
    else await pipeline(body, response)
  } catch {
    // The page sees its request fail, which is all that can be said after the first byte.
    response.destroy()
  }
}
