/*
 * Takes each request from the listener to its delivered reply. An exchange reads the request, has
 * the store or the router serve it, lets a configured fault interfere, and delivers the outcome.
 * Refusals thrown while serving become replies at once; other errors end up in `exchange`, as a
 * 500 or a broken connection. Each exchange has an abort controller, which `close` and the end of
 * the response both fire.
 */
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { FaultSwitches } from '../faults/fault-switches.ts'
import type { Clock } from '../store/clock.ts'
import { newId } from '../store/tokens.ts'
import { deliver } from './delivery.ts'
import { HttpRefusal } from './http-refusal.ts'
import type { Reply } from './reply.ts'
import { headOf, type ReceivedRequest, receive } from './request.ts'
import type { Router } from './router.ts'

/**
 * A body over the limit of `receive` is refused while it is read, so neither `received` nor
 * `refused` hears of it.
 */
export interface TrafficWatcher {
  received?(request: ReceivedRequest): void
  refused?(request: ReceivedRequest, refusal: HttpRefusal): void
  /** A fault of the services themselves. */
  failed(error: unknown): void
}

/** Takes all requests for its host, and reads their bodies itself while they arrive. */
interface StreamingHost {
  /**
   * Compared with the whole Host header, so it must include the port if clients send one.
   */
  host: string
  serve(request: ReceivedRequest, body: AsyncIterable<Buffer>): Promise<Reply>
}

interface HttpServerDependencies {
  listener: Server
  router: Router
  store?: StreamingHost
  clock: Clock
  watcher: TrafficWatcher
  faults?: FaultSwitches
}

/** Serves the requests that arrive at one listener. */
export class HttpServer {
  private readonly open = new Set<AbortController>()

  constructor(private readonly dependencies: HttpServerDependencies) {
    dependencies.listener.on('request', (message, response) => void this.exchange(message, response))
  }

  async close(): Promise<void> {
    const { listener } = this.dependencies
    // Aborting first tells running work to stop. The connections must be closed before the wait,
    // since `closed` resolves only when none is left, and an open stream could hold it up.
    for (const exchange of this.open) exchange.abort()
    const closed = new Promise(resolve => listener.close(resolve))
    listener.closeAllConnections()
    await closed
  }

  private async exchange(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const exchange = new AbortController()
    const id = newId('req')
    this.open.add(exchange)
    // This also comes after a complete reply, so an aborted signal means that the exchange is
    // over, not that it failed.
    response.once('close', () => {
      this.open.delete(exchange)
      exchange.abort()
    })
    response.setHeader('x-service-request-id', id).setHeader('cache-control', 'no-store')
    try {
      await this.answer(message, id, response, exchange.signal)
    } catch (error) {
      // With the exchange over or the request broken off there is nobody to answer, and the error
      // is not reported.
      if (exchange.signal.aborted || message.errored) return
      const refusal = this.refusalFor(error)
      // Once the headers are out the status can't change, so an empty delivery breaks the
      // connection, and the client can't take half a reply for a whole one.
      await deliver(response, response.headersSent ? {} : { reply: refusal.toReply(id) }, exchange.signal)
    }
  }

  private async answer(message: IncomingMessage, id: string, response: ServerResponse, signal: AbortSignal) {
    const { router, store, watcher, faults, clock } = this.dependencies
    const isForStore = store !== undefined && message.headers.host === store.host
    // The store gets the message itself as its body, so nothing may read it here.
    const request = isForStore ? headOf(message) : await receive(message)
    watcher.received?.(request)
    const serve = () => (isForStore ? store.serve(request, message) : router.serve({ ...request, id, signal }))
    // Passed to a fault as a function, so that the fault decides whether, when and how often the
    // work is done.
    const work = () => this.work(request, id, serve)
    const fault = faults?.take(request)
    await deliver(response, fault ? await fault(work, signal, clock) : { reply: await work() }, signal)
  }

  private async work(request: ReceivedRequest, id: string, serve: () => Promise<Reply>): Promise<Reply> {
    try {
      return await serve()
    } catch (error) {
      // Caught here and not in `exchange`, so that a fault too receives a refusal as an ordinary
      // reply.
      if (!(error instanceof HttpRefusal)) throw error
      this.dependencies.watcher.refused?.(request, error)
      return error.toReply(id)
    }
  }

  private refusalFor(error: unknown): HttpRefusal {
    if (error instanceof HttpRefusal) return error
    this.dependencies.watcher.failed(error)
    return new HttpRefusal(500, 'INTERNAL_ERROR', 'The local services failed; their console says why')
  }
}
