import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import type { Reply, StreamReply } from './reply.ts'

/** What goes over the wire: a reply, and whether the connection breaks after it. With no reply it only breaks. */
export interface Delivery {
  reply?: Reply
  broken?: boolean
}

export async function deliver(response: ServerResponse, { reply, broken }: Delivery, signal: AbortSignal) {
  if (!reply) return void response.socket?.resetAndDestroy()
  if ('events' in reply) await writeEvents(response, reply, signal)
  else response.writeHead(reply.status, { 'content-length': reply.body.length, ...reply.headers }).write(reply.body)
  if (!broken) return void response.end()
  // Ending the socket, unlike destroying it, lets what was written arrive first.
  response.socket?.end()
}

async function writeEvents(response: ServerResponse, { status, headers, events }: StreamReply, signal: AbortSignal) {
  response.writeHead(status, headers).flushHeaders()
  for await (const event of events) {
    if (!response.write(event)) await once(response, 'drain', { signal })
  }
}
