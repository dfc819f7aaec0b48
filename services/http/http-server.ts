import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { FaultSwitches } from '../faults/fault-switches.ts'
import { newId } from '../store/tokens.ts'
import { deliver } from './delivery.ts'
import { Refusal } from './refusal.ts'
import type { Reply } from './reply.ts'
import { type ReceivedRequest, receive } from './request.ts'
import type { Router } from './router.ts'

export interface TrafficWatcher {
  received?(request: ReceivedRequest): void
  refused?(request: ReceivedRequest, refusal: Refusal): void
  /** A fault of the services themselves. */
  failed(error: unknown): void
}

interface Neighbours {
  router: Router
  watcher: TrafficWatcher
  faults?: FaultSwitches
}

const loopback = '127.0.0.1'

/** Outlasts the pauses between the application's polls, so that no connection is closed just as it is used again. */
const keepAliveMs = 120_000

export class HttpServer {
  private readonly server = createServer({ keepAliveTimeout: keepAliveMs }, (message, response) => {
    void this.exchange(message, response)
  })
  private readonly open = new Set<AbortController>()

  constructor(private readonly neighbours: Neighbours) {}

  /** Answers the origin. Port 0 takes a free one. */
  async listen(port: number): Promise<string> {
    await once(this.server.listen(port, loopback), 'listening')
    return `http://${loopback}:${(this.server.address() as AddressInfo).port}`
  }

  async close(): Promise<void> {
    for (const exchange of this.open) exchange.abort()
    const closed = new Promise(resolve => this.server.close(resolve))
    this.server.closeAllConnections()
    await closed
  }

  private async exchange(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const exchange = new AbortController()
    const id = newId('req')
    this.open.add(exchange)
    response.once('close', () => {
      this.open.delete(exchange)
      exchange.abort()
    })
    response.setHeader('x-service-request-id', id).setHeader('cache-control', 'no-store')
    try {
      await this.answer(await receive(message), id, response, exchange.signal)
    } catch (error) {
      if (exchange.signal.aborted || message.errored) return
      const refusal = this.refusalFor(error)
      await deliver(response, response.headersSent ? {} : { reply: refusal.toReply(id) }, exchange.signal)
    }
  }

  private async answer(request: ReceivedRequest, id: string, response: ServerResponse, signal: AbortSignal) {
    const { watcher, faults } = this.neighbours
    watcher.received?.(request)
    const work = () => this.work(request, id, signal)
    const fault = faults?.take(request)
    await deliver(response, fault ? await fault(work, signal) : { reply: await work() }, signal)
  }

  private async work(request: ReceivedRequest, id: string, signal: AbortSignal): Promise<Reply> {
    try {
      return await this.neighbours.router.serve({ ...request, id, signal })
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      this.neighbours.watcher.refused?.(request, error)
      return error.toReply(id)
    }
  }

  private refusalFor(error: unknown): Refusal {
    if (error instanceof Refusal) return error
    this.neighbours.watcher.failed(error)
    return new Refusal(500, 'INTERNAL_ERROR', 'The local services failed; their console says why')
  }
}
