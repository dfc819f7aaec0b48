import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { readBounded, TooLargeError } from '../../../lib/files/read-bounded.ts'

export type HttpRequest = (url: string, init: RequestInit) => Promise<Response>

/** The rest of a body that is too large is read and dropped: a client that is cut off never sees the refusal. */
export async function readRequestBody(request: IncomingMessage, limitBytes: number): Promise<Buffer> {
  try {
    return await readBounded(request.iterator({ destroyOnReturn: false }), limitBytes)
  } finally {
    request.resume()
  }
}

/** `tooLarge` is thrown in place of the general error. */
export async function readResponseBody({ body }: Response, limitBytes: number, tooLarge?: Error): Promise<Buffer> {
  try {
    return body ? await readBounded(body, limitBytes) : Buffer.alloc(0)
  } catch (error) {
    throw error instanceof TooLargeError && tooLarge ? tooLarge : error
  }
}

export async function discardBody({ body }: Response): Promise<void> {
  // Only a body that has already broken can't be cancelled.
  await body?.cancel().catch(() => {})
}

export function sendError(response: ServerResponse, status: number, error: { code?: string; message: string }): void {
  if (!response.headersSent) response.writeHead(status, { 'Content-Type': 'application/json' })
  response.end(JSON.stringify({ error }))
}

export function beginEventStream(response: ServerResponse): void {
  response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' }).flushHeaders()
}

/** Waits while the runtime reads more slowly than the model writes. */
export async function sendEvent(response: ServerResponse, data: string, signal: AbortSignal): Promise<void> {
  // Data of several lines needs the prefix on each, or the reader takes the first line for the whole.
  if (!response.write(`data: ${data.replaceAll('\n', '\ndata: ')}\n\n`)) await once(response, 'drain', { signal })
}
