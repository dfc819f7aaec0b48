import { once } from 'node:events'
import { createServer, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { isSecret } from '../../lib/is-secret.ts'
import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import type { PageHandler, PageResponse, Pages } from '../interface/pages.ts'
import type { Addresses } from './addresses.ts'
import { respond } from './respond.ts'

type SocketTaker = (request: IncomingMessage, socket: Duplex, head: Buffer) => void

const notFound: PageHandler = () => ({ status: 404, body: 'Not found' })

/** The loopback server behind the window. It answers nobody but the application's own pages. */
export class PageServer implements Pages {
  private readonly server = createServer((request, response) => void this.answer(request, response))
  private readonly own = new Map<string, PageHandler>()
  private readonly policies: OutgoingHttpHeaders
  private handler = notFound
  private sockets: { path: string; take: SocketTaker } | undefined

  constructor(private readonly addresses: Addresses) {
    this.policies = {
      'content-security-policy': contentPolicy(addresses.socketOrigin),
      // No content policy holds back WebRTC, or the connections that a `<link>` opens ahead of need.
      'connection-allowlist': `(response-origin "${addresses.installUrl}"); webrtc=block`,
    }
    this.server.on('upgrade', (request, socket, head) => this.upgrade(request, socket, head))
  }

  /** Returns the port. */
  async listen(): Promise<number> {
    await once(this.server.listen(0, '127.0.0.1'), 'listening')
    return (this.server.address() as AddressInfo).port
  }

  serve(handler: PageHandler): void {
    this.handler = handler
  }

  serveOwn(path: string, handler: PageHandler): Unsubscribe {
    this.own.set(path, handler)
    return () => void this.own.delete(path)
  }

  acceptSockets(secretPath: string, take: SocketTaker): void {
    this.sockets = { path: secretPath, take }
  }

  close(): void {
    this.server.close()
    this.server.closeAllConnections()
  }

  private answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    return respond(response, async signal => {
      const found = await this.find(request, signal)
      return { ...found, headers: this.headersOf(found) }
    })
  }

  private async find(request: IncomingMessage, signal: AbortSignal): Promise<PageResponse> {
    const { method = '', url: path = '', headers } = request
    // Only what Chromium fetches for the installed application looks like this; no web page's request does.
    const forApplication = headers['sec-fetch-site'] === 'none' && headers['sec-fetch-mode'] === 'no-cors'
    if (!forApplication || !isSecret(headers.host, this.addresses.serverHost)) return { status: 403, body: 'Forbidden' }
    return (this.own.get(path.replace(/\?.*/, '')) ?? this.handler)({
      method,
      url: this.addresses.ofPath(path),
      signal,
    })
  }

  private headersOf({ status, type }: PageResponse): OutgoingHttpHeaders {
    return {
      'content-type': type ?? 'text/plain; charset=utf-8',
      'cache-control': 'no-store',
      // The policies name the secret host, which a refused stranger must not learn.
      ...(status !== 403 && this.policies),
    }
  }

  private upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { host, origin } = request.headers
    const fromApplication = origin === this.addresses.origin && isSecret(host, this.addresses.serverHost)
    if (fromApplication && this.sockets && isSecret(request.url, this.sockets.path)) {
      this.sockets.take(request, socket, head)
    } else socket.destroy()
  }
}

/** Narrows Chromium's own policy for isolated apps, which lets them reach any `https:` address. */
function contentPolicy(socketOrigin: string): string {
  return [
    "default-src 'self' blob: data:",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    `connect-src 'self' blob: data: ${socketOrigin}`,
    "form-action 'none'",
  ].join('; ')
}
