/*
 * Joins the page's end of the message link to the channels. The wrapped preload gives each
 * document the socket's address, the page server passes upgrades on that path to this class, and
 * each socket goes to the link of its document. One link is the newest at a time, and pushes go
 * only there. `setContents` must come before the sockets of a page, since sockets without contents
 * are cut off.
 */
import { randomUUID } from 'node:crypto'
import { type WebSocket, WebSocketServer } from 'ws'
import { GiB } from '../../lib/pure/sizes.ts'
import linkScript from '../in-page/link/page-world.ts?script'
import type { Messages } from '../interface/messages.ts'
import type { Addresses } from '../pages/addresses.ts'
import type { PageServer } from '../pages/page-server.ts'
import type { LinkSettings } from '../wire/link.ts'
import { Channels } from './channels.ts'
import { type Contents, DocumentLink } from './document-link.ts'

/** Carries the page's messages on a WebSocket, which is many times faster than the debugging pipe. */
export class MessageRoad extends Channels implements Messages {
  /**
   * Has no port of its own: the page server hands over the upgrade requests.
   */
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: GiB })
  private readonly settings: LinkSettings
  private contents: Contents | undefined
  private newestLink: DocumentLink | undefined

  constructor(
    private readonly server: PageServer,
    private readonly addresses: Addresses,
  ) {
    super()
    // New for each instance, so only a script that was given the settings knows where to connect.
    const secretPath = `/${randomUUID()}`
    this.settings = { socketUrl: addresses.socketOrigin + secretPath, platform: process.platform }
    server.acceptSockets(secretPath, (request, stream, head) =>
      this.sockets.handleUpgrade(request, stream, head, socket => this.take(socket)),
    )
  }

  /** The script to run ahead of each document. The secret stays outside every function that the page could print. */
  wrapPreload(preload: string): string {
    // The preload sees `pageLink` through its closure and doesn't run when `preparePage` returns
    // nothing. The line break after it keeps a closing `//` comment from swallowing the brackets.
    return `(function () {
      'use strict'
      ${linkScript}
      const pageLink = script.preparePage(${JSON.stringify(this.settings)})
      if (pageLink) (function () {\n${preload}\n})()
    })()`
  }

  /** Says whose the sockets are that connect from now on. */
  setContents(contents: Contents | undefined): void {
    this.contents = contents
    // The old link must go at once, or pushes and sockets could still find it before the new
    // page's first document connects.
    this.newestLink?.retire()
    this.newestLink = undefined
  }

  push(pageId: number, channel: string, ...values: unknown[]): void {
    // A push for an earlier page, or before any document has connected, is dropped without an
    // error.
    if (this.newestLink?.contents.id === pageId) this.newestLink.outbox.add({ kind: 'push', channel, values })
  }

  close(): void {
    for (const socket of this.sockets.clients) socket.terminate()
  }

  private take(socket: WebSocket): void {
    const { contents, server, addresses } = this
    if (!contents) {
      socket.terminate()
      return
    }
    // The document names itself in the WebSocket subprotocol. The same name again means a
    // reconnection and keeps the link with its state; another name means a new document.
    const documentId = socket.protocol
    if (this.newestLink?.documentId !== documentId) {
      this.newestLink?.retire()
      this.newestLink = new DocumentLink({ documentId, contents, channels: this, server, addresses })
    }
    this.newestLink.connect(socket)
  }
}
