import type { Socket } from 'node:net'
import { TLSSocket } from 'node:tls'
import { buildConnector, Pool } from 'undici'
import type { ConnectionAttempt, TlsMode, TransportDiagnostics } from '../../../common/account/index.ts'
import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { Ring } from '../../../lib/pure/ring.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { networkFingerprint } from './network-fingerprint.ts'

export interface FirstPartyTransportDependencies {
  clock: Clock
  /** Called whenever the service has answered something other than our own reports. */
  onAvailable?: () => void
  networkIdentity?: () => string
  /** Trusted in place of the system's authorities. */
  ca?: string
}

type Connectors = Record<TlsMode, buildConnector.connector>

const connectTimeoutMs = 5000
const fallbackWindowMs = 300_000
const reportPaths = /^\/api\/v1\/(?:observability|telemetry)\//

/**
 * A `fetch` for one origin, with a pool of its own. Some security software on Windows resets TLS 1.3 handshakes, so a
 * reset one is tried once more as TLS 1.2, and for a while after that new connections go straight to TLS 1.2.
 */
export class FirstPartyTransport {
  private readonly origin: URL
  private readonly attempts = new Ring<ConnectionAttempt>(8)
  private readonly retired = new Set<Pool>()
  private pool: Pool | undefined
  private identity = ''
  private generation = 0
  private fallback: Cooldown | undefined
  private closed = false

  constructor(
    origin: string,
    private readonly dependencies: FirstPartyTransportDependencies,
  ) {
    const url = URL.canParse(origin) ? new URL(origin) : undefined
    if (url?.protocol !== 'https:' || url.username || url.password || url.pathname !== '/') {
      throw new Error('First-party transport requires a fixed HTTPS origin')
    }
    this.origin = url
  }

  readonly fetch = async (input: string | URL | Request, init: RequestInit = {}): Promise<Response> => {
    const request = input instanceof Request ? input : undefined
    const url = new URL(request?.url ?? String(input))
    if (url.origin !== this.origin.origin || url.username || url.password) {
      throw new TypeError('First-party transport refused a different origin')
    }
    const signal = init.signal ?? request?.signal
    signal?.throwIfAborted()
    // The platform's `fetch` takes this pool, but its types describe the one of an older release.
    const dispatcher = this.obtainPool() as unknown as RequestInit['dispatcher']
    const response = await fetchWithoutRedirects(input, { ...init, dispatcher })
    if (response.ok && !reportPaths.test(url.pathname)) this.announceAvailable()
    return response
  }

  /** Requests in flight finish on the old pool. */
  reset(): void {
    this.generation++
    this.fallback = undefined
    this.attempts.clear()
    const { pool } = this
    if (!pool) return
    this.pool = undefined
    this.retired.add(pool)
    pool.close(() => this.retired.delete(pool))
  }

  diagnostics(): TransportDiagnostics {
    return {
      node: process.versions.node,
      openssl: process.versions.openssl,
      platform: process.platform,
      generation: this.generation,
      mode: this.mode,
      connections: this.attempts.snapshot(),
    }
  }

  async close(): Promise<void> {
    this.closed = true
    const pools = [this.pool, ...this.retired]
    this.pool = undefined
    this.retired.clear()
    await Promise.allSettled(pools.map(pool => pool?.destroy()))
  }

  private get mode(): TlsMode {
    return this.fallback?.isRunning ? 'tls12' : 'default'
  }

  private obtainPool(): Pool {
    if (this.closed) throw new Error('First-party transport is closed')
    const identity = (this.dependencies.networkIdentity ?? networkFingerprint)()
    const hasFallbackEnded = this.fallback?.isRunning === false
    if (identity !== this.identity || hasFallbackEnded) this.reset()
    this.identity = identity
    this.pool ??= this.buildPool()
    return this.pool
  }

  private buildPool(): Pool {
    const { generation } = this
    const tls = {
      ca: this.dependencies.ca,
      rejectUnauthorized: true,
      timeout: connectTimeoutMs,
      minVersion: 'TLSv1.2',
    } as const
    const connectors = {
      default: buildConnector({ ...tls, maxVersion: 'TLSv1.3' }),
      tls12: buildConnector({ ...tls, maxVersion: 'TLSv1.2' }),
    }
    // A pool connects to the origin that it was made for and to no other, whatever a request names.
    return new Pool(this.origin.origin, {
      connections: 8,
      pipelining: 1,
      connect: (target, done) => this.connect(this.mode, { connectors, generation, target, done }),
    })
  }

  private connect(mode: TlsMode, job: ConnectionJob): void {
    job.connectors[mode](job.target, (error, socket) => {
      if (this.closed || this.generation !== job.generation) {
        socket?.destroy()
        return job.done(Object.assign(new Error('Network changed while connecting'), { code: 'ECONNRESET' }), null)
      }
      const { clock } = this.dependencies
      this.attempts.add({ at: new Date(clock.now()).toISOString(), mode, ...outcomeOf(error, socket) })
      if (mode === 'default' && hasErrorCode(error, 'ECONNRESET')) return this.connect('tls12', job)
      if (error) return job.done(error, null)
      if (mode === 'tls12') this.fallback ??= new Cooldown(clock, fallbackWindowMs)
      job.done(null, socket)
    })
  }

  private announceAvailable(): void {
    try {
      this.dependencies.onAvailable?.()
    } catch {
      // The listener only hurries diagnostics along: the answer doesn't depend on it.
    }
  }
}

interface ConnectionJob {
  connectors: Connectors
  /** That of the pool which asks. */
  generation: number
  target: buildConnector.Options
  done: buildConnector.Callback
}

function outcomeOf(error: Error | null, socket: Socket | null): Omit<ConnectionAttempt, 'at' | 'mode'> {
  const { code } = fieldsOf(error)
  if (error) return { result: 'failed', ...(matches(code, /^[A-Z0-9_]{1,80}$/) && { code }) }
  const protocol = socket instanceof TLSSocket && socket.getProtocol()
  return { result: 'connected', ...(protocol && { protocol }) }
}
