/*
 * Holds the conversation with one document while its sockets come and go. Incoming binary frames
 * are collected until a text frame claims them; that frame is split into header and payload and
 * led to the channels, the contents or the offers. Answers leave through the outbox, which writes
 * to the resumable line, and the line writes to whichever socket is connected. Large bytes are
 * offered on the page server instead, until the page reports them fetched or the document is
 * retired.
 */
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { decodeValue, type EncodedValue } from '../../lib/pure/wire/value-codec.ts'
import type { Sender } from '../interface/messages.ts'
import type { Addresses } from '../pages/addresses.ts'
import type { PageServer } from '../pages/page-server.ts'
import type { PageMessageKind } from '../wire/link.ts'
import { ResumableLine } from '../wire/resumable-line.ts'
import { BytesAhead } from './bytes-ahead.ts'
import type { Channels } from './channels.ts'
import { Outbox } from './outbox.ts'

/** The window's present page, as the message road needs it. */
export interface Contents {
  id: number
  domReady(): void
  pathsOfCall(callId: number): Promise<string[]>
}

interface DocumentLinkDependencies {
  documentId: string
  contents: Contents
  channels: Channels
  server: PageServer
  addresses: Addresses
}

/**
 * Kind, id, address and channel, each ended by a tab. In `send`, 0, an address, `log` and then
 * `[1]`, joined by tabs, the `[1]` is the payload, which may itself hold tabs. The address and the
 * channel may be empty.
 */
const headerSchema = /^([a-z-]+)\t(\d+)\t([^\t]*)\t([^\t]*)\t/

/** The conversation with one document, on one socket after another. */
export class DocumentLink {
  readonly outbox: Outbox
  readonly documentId: string
  readonly contents: Contents
  /**
   * The timers are unreferenced, so a waiting line doesn't keep the process alive.
   */
  private readonly line = new ResumableLine((delayMs, work) => setTimeout(work, delayMs).unref())
  /** By path. */
  private readonly offers = new Map<unknown, Unsubscribe>()
  private socket: WebSocket | undefined
  private readonly bytesAhead = new BytesAhead()
  private isReplaced = false

  constructor(private readonly dependencies: DocumentLinkDependencies) {
    this.documentId = dependencies.documentId
    this.contents = dependencies.contents
    this.outbox = new Outbox({ send: frame => this.line.send(frame), offer: bytes => this.offer(bytes) })
  }

  connect(socket: WebSocket): void {
    // The old listener goes first, so that frames still arriving on the old socket can't mix with
    // those of the new one. Its `error` listener stays.
    this.socket?.removeAllListeners('message').terminate()
    this.socket = socket
    socket.on('message', (data: Buffer, isBinary) => {
      const frame = isBinary ? new Uint8Array(data.buffer, data.byteOffset, data.length) : data.toString()
      // The line sees each frame first and decides whether it goes any further.
      if (!this.line.hear(frame)) return
      if (typeof frame === 'string') this.receive(frame)
      else this.bytesAhead.add(frame)
    })
    socket.on('error', () => socket.terminate())
    // Only the carrier changes here. The outbox, the offers and the bytes collected so far stay
    // with the link.
    this.line.connect(frame => socket.send(frame))
  }

  /** For a document that has been replaced. Its socket is left open: its last calls still count. */
  retire(): void {
    this.isReplaced = true
    // A Map allows the current key to be deleted while it is walked through.
    for (const path of this.offers.keys()) this.withdraw(path)
  }

  private receive(frame: string): void {
    // A frame that doesn't match leaves `kind` undefined and ends in none of the cases below.
    const [header = '', kind, id, url = '', channel = ''] = headerSchema.exec(frame) ?? []
    const text = frame.slice(header.length)
    // Returns before `take`, because the announced array belongs to a message that is still to
    // come.
    if (kind === ('pieces' satisfies PageMessageKind)) {
      this.bytesAhead.expectPieces(Number(text))
      return
    }
    // Taken whatever the kind, so that no bytes are left over for the next message.
    const value = { text, parts: this.bytesAhead.take() }
    // Only the main frame is given a link.
    const sender = {
      pageId: this.contents.id,
      isMainFrame: true,
      url: this.dependencies.addresses.fromChromium(url),
    }

    switch (kind as PageMessageKind | undefined) {
      case 'invoke':
        // Decoding happens inside the callback, so a payload that can't be read reaches the page
        // as a failure of this call.
        void this.reply(Number(id), () => this.dependencies.channels.answer(channel, decodeValue(value), sender))
        break
      case 'paths':
        void this.reply(Number(id), () => this.contents.pathsOfCall(Number(id)))
        break
      case 'send':
        this.hear(channel, value, sender)
        break
      case 'fetched':
        this.withdraw(decodeOrNothing(value))
        break
      case 'dom-ready':
        this.contents.domReady()
    }
  }

  private async reply(id: number, work: () => Promise<unknown>): Promise<void> {
    try {
      // `add` throws for a value that can't be sent. Inside the `try`, that too becomes a failure,
      // and the page's call doesn't wait for ever.
      this.outbox.add({ kind: 'answer', id, value: await work() })
    } catch (error) {
      this.outbox.add({ kind: 'failure', id, message: messageOf(error) })
    }
  }

  private hear(channel: string, encoded: EncodedValue, sender: Sender): void {
    const values = decodeOrNothing(encoded)
    if (Array.isArray(values)) this.dependencies.channels.hear(channel, values, sender)
  }

  private offer(bytes: Uint8Array): string {
    const path = `/.shell/bytes/${randomUUID()}`
    const response = { status: 200, type: 'application/octet-stream', body: bytes }
    // `retire` has already withdrawn the offers. One made later could keep its bytes on the server
    // for a document that never fetches them.
    if (!this.isReplaced)
      this.offers.set(
        path,
        this.dependencies.server.serveOwn(path, () => response),
      )
    return path
  }

  private withdraw(path: unknown): void {
    // The path comes from the page, so it may be any value; one that was never offered finds
    // nothing and changes nothing.
    this.offers.get(path)?.()
    this.offers.delete(path)
  }
}

/** Only a page that has tampered with its own JSON sends something else, and a one-way message has nobody to tell. */
function decodeOrNothing(encoded: EncodedValue): unknown {
  try {
    return decodeValue(encoded)
  } catch {
    return undefined
  }
}
