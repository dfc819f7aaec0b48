import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { isSecret } from '../../lib/is-secret.ts'
import { siteDomain } from '../chromium/flags.ts'
import type { ResourceType, ServedSite, SiteResponse } from '../interface/partitions.ts'
import { respond } from '../pages/respond.ts'

const passHeader = 'x-shell-pass'
const typeHeader = 'x-shell-resource-type'

/**
 * Serves a scheme of the application to one partition. Chromium can't be taught a scheme, so it knows
 * `scheme://host/` as `http://host.site.localhost:port/`. Pages give that name away, so it is no secret: the server
 * wants a pass, which is added to the partition's requests after they have left the page.
 */
export class SiteServer {
  private readonly pass = randomBytes(24).toString('hex')
  private readonly hostEnding: string

  static async start(site: ServedSite): Promise<SiteServer> {
    const server = createServer().listen(0, '127.0.0.1').unref()
    await once(server, 'listening')
    return new SiteServer(server, site)
  }

  private constructor(
    private readonly server: Server,
    private readonly site: ServedSite,
  ) {
    this.hostEnding = `.${siteDomain}:${(server.address() as AddressInfo).port}`
    server.on('request', (request, response) => void respond(response, signal => this.find(request, signal)))
  }

  /** Both leave other addresses as they are. */
  toChromium(url: string): string {
    const [, scheme, host, rest] = split(url)
    return scheme === this.site.scheme ? `http://${host}${this.hostEnding}${rest}` : url
  }

  fromChromium(url: string): string {
    const [, scheme, host = '', rest] = split(url)
    const isOurs = scheme === 'http' && host.endsWith(this.hostEnding)
    return isOurs ? `${this.site.scheme}://${host.slice(0, -this.hostEnding.length)}${rest}` : url
  }

  /** What a request needs to be answered, or nothing when it goes elsewhere. */
  headersFor(chromiumUrl: string, resourceType: ResourceType): Record<string, string> | undefined {
    if (this.fromChromium(chromiumUrl) === chromiumUrl) return undefined
    return { [passHeader]: this.pass, [typeHeader]: resourceType }
  }

  close(): void {
    this.server.close()
    this.server.closeAllConnections()
  }

  private async find(request: IncomingMessage, signal: AbortSignal): Promise<SiteResponse> {
    const sent = Object.entries(request.headers).map(([name, value]): [string, string] => [name, String(value)])
    const { [passHeader]: pass, [typeHeader]: type, host, ...headers } = Object.fromEntries(sent)
    if (!isSecret(pass, this.pass)) return { status: 403, body: 'Forbidden' }
    const url = this.fromChromium(`http://${host}${request.url}`)
    return this.site.handler({ method: request.method ?? '', url, headers, resourceType: type as ResourceType, signal })
  }
}

function split(url: string): (string | undefined)[] {
  return url.match(/^([^:/]+):\/\/([^/?#]*)(.*)$/s) ?? []
}
