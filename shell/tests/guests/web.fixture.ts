/*
 * Serves the content that guests load in tests. A test registers an answer and gets its address
 * back; the server looks up the path when the request arrives and answers 404 if there is none.
 * The constructor registers test hooks, so an instance is made at the top of a test file, while
 * addresses can be asked for only once the server listens, that is, inside a test.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach } from 'vitest'

/** Web sites on one loopback server. Each name below `localhost` is a site of its own, with a process of its own. */
export class TestWeb {
  /** Of the running test. */
  readonly requests: IncomingMessage[] = []
  private readonly routes = new Map<string, RequestListener>()
  private readonly server = createServer((request, response) => {
    this.requests.push(request)
    // The query is cut off for the lookup, so `/3?x=1` finds the route `/3`.
    const route = this.routes.get(request.url?.split('?')[0] ?? '')
    if (route) route(request, response)
    else response.writeHead(404).end('Not found')
  })

  constructor() {
    beforeAll(() => once(this.server.listen(0, '127.0.0.1'), 'listening'))
    beforeEach(() => void this.requests.splice(0))
    afterAll(() => this.server.close().closeAllConnections())
  }

  origin(site = 'a'): string {
    return `http://${site}.localhost:${(this.server.address() as AddressInfo).port}`
  }

  /** Each returns the address of what it serves. */
  route(answer: RequestListener, site = 'a'): string {
    // Routes are never removed, so their number is a fresh path: `/0`, then `/1`. The site changes
    // only the host.
    const path = `/${this.routes.size}`
    this.routes.set(path, answer)
    return this.origin(site) + path
  }

  file(type: string, body: string | Uint8Array, site = 'a'): string {
    return this.route((_request, response) => response.writeHead(200, { 'content-type': type }).end(body), site)
  }

  page(html = '', site = 'a'): string {
    return this.file('text/html; charset=utf-8', `<!doctype html>${html}`, site)
  }

  redirect(location: string): string {
    return this.route((_request, response) => response.writeHead(302, { location }).end())
  }

  requestFor(url: string): IncomingMessage | undefined {
    return this.requests.findLast(request => request.url === new URL(url).pathname)
  }
}
