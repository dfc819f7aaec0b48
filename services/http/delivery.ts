import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import type { Reply } from './reply.ts'

/** What goes over the wire: a reply, and whether the connection breaks after it. With no reply it only breaks. */
export interface Delivery {
  reply?: Reply
  broken?: boolean
}

export async function deliver(response: ServerResponse, { reply, broken }: Delivery, signal: AbortSignal) {
  if (!reply) return reset(response)
  if ('body' in reply) {
    response.writeHead(reply.status, { 'content-length': reply.body.length, ...reply.headers }).write(reply.body)
  } else {
    response.writeHead(reply.status, reply.headers).flushHeaders()
    await writeEach(response, 'events' in reply ? reply.events : reply.chunks, signal)
  }
  if (!broken) return void response.end()
  // Ending the socket, unlike destroying it, lets what was written arrive first.
  response.socket?.end()
}

async function writeEach(response: ServerResponse, pieces: AsyncIterable<string | Buffer>, signal: AbortSignal) {
  for await (const piece of pieces) {
    if (!response.write(piece)) await once(response, 'drain', { signal })
  }
}

/** Only TCP has a reset, and a cloud computer's socket has no address. */
function reset({ socket }: ServerResponse): void {
  if (socket?.remoteAddress) socket.resetAndDestroy()
  else socket?.destroy()
}
