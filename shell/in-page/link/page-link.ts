import { Emitter } from '../../../lib/pure/emitter.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { PageLink } from '../../../lib/pure/wire/page-link.ts'
import { encodeValue } from '../../../lib/pure/wire/value-codec.ts'
import { filesKey, type LinkSettings, type PageMessageKind } from '../../wire/link.ts'
import { type Delivered, Inbox } from './inbox.ts'
import { openSealedSocket } from './sealed-socket.ts'

/** Bytes beyond this leave in pieces. */
const pieceBytes = MiB

export function openLink({ socketUrl, platform }: LinkSettings): PageLink {
  const calls = new Map<number, PromiseWithResolvers<unknown>>()
  const pushes = new Emitter<Record<string, unknown[]>>()
  let lastId = 0

  const inbox = new Inbox(deliver, path => send('fetched', 0, '', path))
  const socket = openSealedSocket(socketUrl, frame => inbox.add(frame))

  function deliver(message: Delivered): void {
    if (message.kind === 'push') {
      pushes.emit(message.channel, ...message.values)
      return
    }
    const answer = calls.get(message.id)
    calls.delete(message.id)
    if (message.kind === 'answer') answer?.resolve(message.value)
    else answer?.reject(new Error(message.message))
  }

  function send(kind: PageMessageKind, id: number, channel: string, value?: unknown): void {
    const { text, parts } = encodeValue(value)
    for (const part of parts) sendBytes(part)
    // The header is made only of what no script can forge; the value is the page's to choose anyway.
    socket.sendText(`${kind}\t${id}\t${location.href}\t${channel}\t${text}`)
  }

  function sendBytes(bytes: Uint8Array): void {
    if (bytes.length <= pieceBytes) {
      socket.sendBytes(bytes)
      return
    }
    send('pieces', 0, '', bytes.length)
    for (let start = 0; start < bytes.length; start += pieceBytes) {
      socket.sendBytes(bytes.subarray(start, start + pieceBytes), true)
    }
  }

  async function call(kind: PageMessageKind, id: number, channel: string, value?: unknown): Promise<unknown> {
    send(kind, id, channel, value)
    const answer = Promise.withResolvers()
    calls.set(id, answer)
    return answer.promise
  }

  addEventListener('DOMContentLoaded', () => send('dom-ready', 0, ''), { once: true, capture: true })

  return {
    platform,
    invoke: (channel, payload) => call('invoke', ++lastId, channel, payload),
    send: (channel, ...values) => send('send', 0, channel, values),
    on: (channel, listener) =>
      pushes.on(channel, (...values) => {
        try {
          listener(...values)
        } catch (error) {
          reportError(error)
        }
      }),
    async pathsOf(files) {
      const id = ++lastId
      // The main process takes them from here. A page can only name files that it holds, never a path.
      Object.defineProperty(window, filesKey(id), { value: [...files], configurable: true })
      return (await call('paths', id, '')) as string[]
    },
  }
}
