import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import { decodeValue, type EncodedValue } from '../../lib/pure/value-codec.ts'
import type { Sender } from '../interface/messages.ts'
import type { Addresses } from '../pages/addresses.ts'
import type { PageServer } from '../pages/page-server.ts'
import type { PageMessageKind } from '../wire/link.ts'
import type { Channels } from './channels.ts'
import { Outbox } from './outbox.ts'

/** The window's present page, as the message road needs it. */
export interface Contents {
  id: number
  domReady(): void
  pathsOfCall(callId: number): Promise<string[]>
}

interface Parts {
  socket: WebSocket
  contents: Contents
  channels: Channels
  server: PageServer
  addresses: Addresses
}

const HEADER = /^([a-z-]+)\t(\d+)\t([^\t]*)\t([^\t]*)\t/

/** The socket of one document. */
export class DocumentLink {
  readonly outbox: Outbox
  readonly contents: Contents
  private readonly offers = new Set<Unsubscribe>()
  private bytesAhead: Uint8Array[] = []

  constructor(private readonly parts: Parts) {
    const { socket } = parts
    this.contents = parts.contents
    this.outbox = new Outbox({ send: frame => socket.send(frame), offer: bytes => this.offer(bytes) })
    socket.on('message', (data: Buffer, isBinary) => {
      if (isBinary) this.bytesAhead.push(new Uint8Array(data.buffer, data.byteOffset, data.length))
      else this.receive(data.toString())
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      for (const withdraw of this.offers) withdraw()
    })
  }

  private receive(frame: string): void {
    const [header = '', kind, id, url = '', channel = ''] = HEADER.exec(frame) ?? []
    const value = { text: frame.slice(header.length), parts: this.bytesAhead }
    this.bytesAhead = []
    // Only the main frame is given a link.
    const sender = { contentsId: this.contents.id, isMainFrame: true, url: this.parts.addresses.fromChromium(url) }

    switch (kind as PageMessageKind | undefined) {
      case 'invoke':
        void this.reply(Number(id), () => this.parts.channels.answer(channel, decodeValue(value), sender))
        break
      case 'paths':
        void this.reply(Number(id), () => this.contents.pathsOfCall(Number(id)))
        break
      case 'send':
        this.hear(channel, value, sender)
        break
      case 'dom-ready':
        this.contents.domReady()
    }
  }

  private async reply(id: number, work: () => Promise<unknown>): Promise<void> {
    try {
      this.outbox.add({ kind: 'answer', id, value: await work() })
    } catch (error) {
      this.outbox.add({ kind: 'failure', id, message: error instanceof Error ? error.message : String(error) })
    }
  }

  private hear(channel: string, encoded: EncodedValue, sender: Sender): void {
    let values: unknown
    try {
      values = decodeValue(encoded)
    } catch {
      // Only a page that has tampered with its own JSON sends this, and a one-way message has nobody to tell.
    }
    if (Array.isArray(values)) this.parts.channels.hear(channel, values, sender)
  }

  private offer(bytes: Uint8Array): string {
    const { server, socket } = this.parts
    const path = `/.shell/bytes/${randomUUID()}`
    if (socket.readyState !== socket.OPEN) return path
    const withdraw = server.serveOwn(path, () => {
      withdraw()
      this.offers.delete(withdraw)
      return { status: 200, type: 'application/octet-stream', body: bytes }
    })
    this.offers.add(withdraw)
    return path
  }
}
