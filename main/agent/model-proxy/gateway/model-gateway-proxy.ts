import type { IncomingMessage, ServerResponse } from 'node:http'
import type { GatewayCancelTarget, ModelActivity } from '../../../../common/conversation/index.ts'
import type { GatewayFailure } from '../../../../common/turn-failures/index.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import { keepNewest } from '../../../../lib/pure/ring.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import { readRequestBody, sendError } from '../http-bodies.ts'
import { LoopbackServer } from '../loopback-server.ts'
import type { GatewayAccess } from './gateway-protocol.ts'
import { GatewayRequest } from './gateway-request.ts'
import { GatewayStream } from './gateway-stream.ts'

const basePath = '/api/model/v1'
const requestLimitBytes = 48 * MiB
const keptFailures = 32
const activityIntervalMs = 1000

/** The runtime presents `key` as its token, also after the proxy has been given a newer one. */
export interface ModelGatewayProxyDependencies extends GatewayAccess {
  clock: Clock
  /** Called whenever a stream parks. Only `reconnect` makes it go on. */
  failed(): void
  onActivity?(activity: ModelActivity | undefined): void
}

interface Credentials {
  url: string
  apiKey: string
}

/** Stands between one runtime and the model gateway, so that a request is paid for once and survives a break. */
export class ModelGatewayProxy {
  private readonly gateway: GatewayAccess
  private readonly server: LoopbackServer
  private readonly streams = new Set<GatewayStream>()
  /** A request outlives its stream until its stop is confirmed. */
  private readonly tracked = new Set<GatewayRequest>()
  private readonly failures = new Map<string, GatewayFailure>()
  private readonly timers = new Timers()
  private stopActivityTimer: (() => void) | undefined
  private activity: ModelActivity | undefined
  private stopped = false

  constructor(private readonly dependencies: ModelGatewayProxyDependencies) {
    const { upstream, key, request } = dependencies
    this.gateway = { upstream, key, request }
    this.server = new LoopbackServer({
      path: `${basePath}/responses`,
      token: key,
      refusalStatus: 404,
      receive: (incoming, response) => this.receive(incoming, response),
    })
  }

  /** The number of parked streams. */
  get pending(): number {
    return [...this.streams].filter(stream => stream.isParked).length
  }

  /** What may still be running at the gateway. */
  get requests(): GatewayCancelTarget[] {
    return [...this.tracked].filter(request => !request.settled).map(request => request.cancelTarget)
  }

  /** Returns the runtime's base URL. */
  async listen(): Promise<string> {
    return (await this.server.listen()) + basePath
  }

  /** Resolves when every parked stream is open again, which is long before they end. */
  async reconnect(signal: AbortSignal): Promise<void> {
    for (const stream of [...this.streams]) await stream.reopen(signal)
  }

  /** For requests whose stop somebody else has had confirmed. */
  acknowledgeCancellation(targets: GatewayCancelTarget[]): void {
    for (const request of this.tracked) request.settled ||= targets.some(target => request.isNamedBy(target))
    this.forgetSettled()
  }

  /** The gateway's own account of a failure, which may say more than the runtime passed on. */
  failureDetail(failure: GatewayFailure | undefined): GatewayFailure | undefined {
    return failure && (this.failures.get(failure.requestId) ?? failure)
  }

  /** For the account's key after a new sign-in. That of another gateway is ignored. */
  refreshKey({ url, apiKey }: Credentials): void {
    if (url.replace(/\/$/, '') === this.gateway.upstream) this.gateway.key = apiKey
  }

  refreshActivity(): void {
    const { onActivity } = this.dependencies
    if (onActivity && this.streams.size > 0) {
      this.stopActivityTimer ??= this.timers.every(activityIntervalMs, () => this.refreshActivity())
    } else {
      this.stopActivityTimer?.()
      this.stopActivityTimer = undefined
    }
    const activity = [...this.streams].map(stream => stream.activity).find(Boolean)
    if (activity === this.activity) return
    this.activity = activity
    onActivity?.(activity)
  }

  /** Whether every request is known to have stopped. If not, a further call asks the gateway again. */
  async close(settings?: Credentials): Promise<boolean> {
    if (settings) this.refreshKey(settings)
    this.stopped = true
    this.server.refuseRequests()
    for (const stream of this.streams) stream.abort()
    this.timers.close()
    this.refreshActivity()
    const confirmed = await Promise.all([...this.tracked].map(request => request.cancel()))
    await this.server.close()
    return confirmed.every(Boolean)
  }

  private async receive(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const body = await readRequestBody(incoming, requestLimitBytes)
      if (this.stopped || response.destroyed) return
      const { gateway, dependencies } = this
      await this.serve(
        new GatewayRequest({ gateway, clock: dependencies.clock, headers: incoming.headers, body }),
        response,
      )
    } catch {
      sendError(response, 502, { code: 'MODEL_STREAM_INTERRUPTED', message: '连接暂时中断，消息已保留。' })
    } finally {
      response.end()
    }
  }

  private async serve(request: GatewayRequest, response: ServerResponse): Promise<void> {
    const stream = new GatewayStream({
      request,
      response,
      onParked: () => this.dependencies.failed(),
      onFailure: failure => this.keepFailure(failure),
      onChange: () => this.refreshActivity(),
    })
    this.streams.add(stream)
    this.tracked.add(request)
    this.refreshActivity()
    response.once('close', () => stream.abort())
    try {
      await stream.run()
    } finally {
      this.streams.delete(stream)
      this.refreshActivity()
      // Nobody reads it any more. One that has ended by itself is settled and needs no call.
      void request.cancel().then(() => this.forgetSettled())
    }
  }

  private forgetSettled(): void {
    for (const request of this.tracked) {
      if (request.settled) this.tracked.delete(request)
    }
  }

  private keepFailure(failure: GatewayFailure): void {
    keepNewest(this.failures, failure.requestId, failure, keptFailures)
  }
}
