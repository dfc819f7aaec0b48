/*
 * Listens on a loopback port and upgrades an admitted request to a WebSocket, whose messages a
 * `TaskBrowserProxy` then answers. `start` resolves only once the port is known, so address and
 * header can be handed on at once. While `client` is set further upgrades are refused, and the
 * socket's close frees the place. News from the task's side, such as a new tab or a download, goes
 * to the current proxy and is dropped without one. The host's validity is also polled, and its
 * loss closes the endpoint for good.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type RawData, type WebSocket, WebSocketServer } from 'ws'
import { isSecret } from '../../../../lib/is-secret.ts'
import { isRecord, parseJson } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { cutToUtf8Size } from '../../../../lib/pure/text/utf8-size.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import type { McpPage } from '../../dependencies.ts'
import type { DownloadProgress, DownloadStart, TaskBrowserHost } from './task-browser-host.ts'
import { TaskBrowserProxy } from './task-browser-proxy.ts'

const path = '/cdp'
const watchdogMs = 250
const closeCodes = { malformed: 1008, failed: 1011 }
/** Of a socket's last frame. */
const longestReasonBytes = 123

/** A loopback port at which one client at a time, knowing the bearer value, gets a `TaskBrowserProxy`. */
export class CdpEndpoint {
  readonly cdpHeaders = { Authorization: `Bearer ${randomBytes(32).toString('hex')}` }
  /**
   * Empty until `listen` has learnt the port.
   */
  cdpEndpoint = ''
  private readonly server = createServer((_request, response) => response.writeHead(404).end())
  /**
   * With `noServer` a socket gets here only through `upgrade`, after `admits` has agreed. A
   * message above 8 MiB makes `ws` end the connection.
   */
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: 8 * MiB, perMessageDeflate: false })
  private readonly timers = new Timers()
  private client: { socket: WebSocket; proxy: TaskBrowserProxy } | undefined
  private isCallRunning = false
  private isClosed = false

  static async start(host: TaskBrowserHost): Promise<CdpEndpoint> {
    const endpoint = new CdpEndpoint(host)
    await endpoint.listen()
    return endpoint
  }

  private constructor(private readonly host: TaskBrowserHost) {}

  async addPage(page: McpPage): Promise<void> {
    await this.proxy?.addPage(page)
  }

  removePage(tabId: string): void {
    // Unlike its neighbours this bypasses the `proxy` getter, so a tab is dropped even when the
    // host is no longer valid.
    this.client?.proxy.removePage(tabId)
  }

  /** Returns whether a client was told. */
  downloadStarted(tabId: string, download: DownloadStart): boolean {
    return this.proxy?.downloadStarted(tabId, download) ?? false
  }

  downloadProgress(progress: DownloadProgress): void {
    this.proxy?.downloadProgress(progress)
  }

  setCallRunning(isRunning: boolean): void {
    this.isCallRunning = isRunning
    this.proxy?.followCalls()
  }

  close(): void {
    if (this.isClosed) return
    // Set first, so that `admits` refuses whoever arrives during the shutdown.
    this.isClosed = true
    this.timers.close()
    this.client?.proxy.close()
    // `closeAllConnections` leaves upgraded sockets alone, so the client's has to be ended here.
    this.client?.socket.terminate()
    this.sockets.close()
    this.server.close().closeAllConnections()
  }

  private get proxy(): TaskBrowserProxy | undefined {
    return this.host.valid() ? this.client?.proxy : undefined
  }

  private async listen(): Promise<void> {
    this.server.on('upgrade', (request, socket, head) => this.upgrade(request, socket, head))
    // Port 0 lets the system choose a free one. The upgrade listener is already in place when the
    // first client can connect.
    await once(this.server.listen(0, '127.0.0.1'), 'listening')
    const address = this.server.address()
    if (!address || typeof address === 'string') throw new Error('Browser endpoint unavailable')
    this.cdpEndpoint = `ws://127.0.0.1:${address.port}${path}`
    this.timers.every(watchdogMs, () => this.host.valid() || this.close())
  }

  private upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // Node has taken its own listener away, so a peer's reset would end the process.
    socket.on('error', () => socket.destroy())
    if (this.admits(request)) this.sockets.handleUpgrade(request, socket, head, accepted => this.serve(accepted))
    else socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy())
  }

  private admits({ url, headers }: IncomingMessage): boolean {
    if (this.isClosed || this.client || !this.host.valid()) return false
    // Every web page that opens a socket names its origin.
    if (url !== path || headers.origin !== undefined) return false
    return isSecret(headers.authorization, this.cdpHeaders.Authorization)
  }

  private serve(socket: WebSocket): void {
    const { host } = this
    const proxy = new TaskBrowserProxy({
      host,
      isCallRunning: () => this.isCallRunning,
      send: message => host.valid() && socket.readyState === socket.OPEN && socket.send(JSON.stringify(message)),
    })
    this.client = { socket, proxy }
    // The client tells the agent the reason, such as that there is no room for another page.
    const fail = (error: unknown) =>
      socket.close(closeCodes.failed, cutToUtf8Size(messageOf(error), longestReasonBytes))
    // The client may leave or the host become invalid while the tabs are listed. `this.proxy ===
    // proxy` then fails and no page is added to a proxy that is out of use.
    const listed = host
      .pages()
      .then(pages => Promise.all(pages.map(page => this.proxy === proxy && proxy.addPage(page))))
    listed.catch(fail)
    // Messages wait for the listing, so even the first command sees the task's tabs. They start in
    // order of arrival, but a slow one doesn't hold up the next.
    socket.on('message', data => listed.then(() => this.receive(socket, proxy, data)).catch(fail))
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      proxy.close()
      this.client = undefined
    })
  }

  private async receive(socket: WebSocket, proxy: TaskBrowserProxy, data: RawData): Promise<void> {
    // The host may have become invalid since the last poll, or while the message waited for the
    // listing.
    if (!this.host.valid()) return socket.terminate()
    const message = parseJson(String(data))
    if (isRecord(message)) await proxy.receive(message)
    else socket.close(closeCodes.malformed)
  }
}
