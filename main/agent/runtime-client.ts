/*
 * Turns a child process into a client with typed requests and events. A request gets an id, waits
 * in `pending` and is written as one line; output is collected until a line is complete, then goes
 * to the waiting request, to the notification listeners or to whoever answers the runtime's own
 * requests. `start` must come first and works once per client. The first break of any kind rejects
 * all that waits, announces the disconnection and leads to a stop of the process.
 */
import {
  type RequestMethod,
  type RequestParams,
  type RequestResult,
  type RuntimeNotification,
  rpcErrorCodes,
  type ServerRequest,
} from '../../common/runtime/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { fieldsOf, isRecord, parseJson } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { type Deferred, deferred } from '../../lib/pure/waiting/deferred.ts'
import { SingleFlight } from '../../lib/pure/waiting/single-flight.ts'
import { Timers } from '../../lib/waiting/timers.ts'
import { RuntimeRpcError, RuntimeTransportError, type TransportCode } from './runtime-errors.ts'
import { type RuntimeLaunch, RuntimeProcess } from './runtime-process.ts'

/**
 * Applies when the caller of `request` names no time of its own.
 */
const requestTimeoutMs = 15_000
/**
 * Compared with the kept rest of a line plus the whole new chunk, before that is split into lines.
 */
const maxUnreadBytes = 8 * MiB

type ServerRequestId = ServerRequest['id']

export interface RuntimeClientEvents {
  /** While nobody listens, the runtime's requests are refused. */
  request: [request: ServerRequest]
  notification: [notification: RuntimeNotification]
  'rpc-error': [error: unknown]
  'transport-result': [result: { method: string; code: string; durationMs: number }]
  'process-exit': [exit: { exitCode: number | null; expected: boolean }]
  disconnected: []
}

/** Owns one runtime process for its life, and speaks lines of JSON with it. It knows nothing of threads or turns. */
export class RuntimeClient {
  readonly events = new Emitter<RuntimeClientEvents>()
  /**
   * Requests of ours that wait, by id. The lookup is strict: an answer with id "2" doesn't settle
   * request 2.
   */
  private readonly pending = new Map<unknown, { method: string; answer: Deferred<unknown> }>()
  /**
   * Requests of the runtime that may still be answered. An id leaves with its answer, its
   * withdrawal or the end of the connection.
   */
  private readonly incoming = new Set<ServerRequestId>()
  private readonly timers = new Timers()
  private readonly stopping = new SingleFlight<void>()
  private process: RuntimeProcess | undefined
  /**
   * Moves forward and never back. It stays `disconnected` when a stop fails, which is what lets a
   * later `stop` try again; `gone` forbids any further signal.
   */
  private phase: 'new' | 'connected' | 'disconnected' | 'gone' = 'new'
  /**
   * Marks an exit as expected, and keeps `disconnect` from starting a stop of its own while one is
   * under way.
   */
  private isStopWanted = false
  private lastId = 0
  private unread = ''
  private unreadBytes = 0

  constructor(
    private readonly launch: RuntimeLaunch,
    private readonly appVersion: string,
  ) {}

  get connected(): boolean {
    // A stop closes stdin while the phase is still `connected`, so the phase alone would let
    // requests through that can't be written any more.
    return this.phase === 'connected' && this.process?.child.stdin.writable === true
  }

  /** The caller stops the client also when this fails. */
  async start(): Promise<unknown> {
    if (this.process) throw new RuntimeTransportError('RUNTIME_ALREADY_STARTED', 'Runtime already started')
    this.process = new RuntimeProcess(this.launch)
    // Must precede the handshake: `request` refuses to send, and `receive` drops its input, in any
    // other phase.
    this.phase = 'connected'
    const { child } = this.process
    // The decoder holds back the bytes of a character that is cut between two chunks.
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.receive(chunk))
    // Without a listener, an `error` event of the pipe would be thrown in the desktop's own
    // process.
    child.stdin.on('error', () => this.disconnect('RUNTIME_DISCONNECTED', 'Runtime transport closed'))
    child.on('error', () => this.disconnect('RUNTIME_START_FAILED', 'Runtime process failed to start'))
    child.on('exit', exitCode => {
      // Emitted before `disconnect`, because that begins a stop, which sets `isStopWanted` and
      // would make a crash look expected.
      this.events.emit('process-exit', { exitCode, expected: this.isStopWanted })
      this.disconnect('RUNTIME_DISCONNECTED', 'Runtime disconnected')
    })

    const clientInfo = { name: 'virelo_desktop', title: 'Virelo Desktop', version: this.appVersion }
    const result = await this.request('initialize', { clientInfo, capabilities: { experimentalApi: true } })
    this.send({ method: 'initialized', params: {} })
    return result
  }

  async request<Method extends RequestMethod>(
    method: Method,
    params: RequestParams<Method>,
    timeoutMs = requestTimeoutMs,
  ): Promise<RequestResult<Method>> {
    if (!this.connected) {
      throw new RuntimeTransportError('RUNTIME_DISCONNECTED', 'Runtime not connected', { method, stage: 'prepared' })
    }
    const id = ++this.lastId
    const answer = deferred<unknown>()
    const startedAt = performance.now()
    // A timeout rejects this one request and leaves the connection open. Its stage is `written`,
    // as the line is sent below without a wait in between, so the runtime may have acted on it.
    const cancelTimeout = this.timers.after(timeoutMs, () =>
      answer.reject(
        new RuntimeTransportError('RUNTIME_TIMEOUT', 'Runtime request timed out', { method, stage: 'written' }),
      ),
    )
    this.pending.set(id, { method, answer })
    this.send({ id, method, params })
    let code: unknown = 'OK'
    try {
      return (await answer.promise) as RequestResult<Method>
    } catch (error) {
      code = fieldsOf(error).runtimeCode
      throw error
    } finally {
      cancelTimeout()
      // Also after a timeout, so that a late answer finds nobody to settle.
      this.pending.delete(id)
      this.events.emit('transport-result', { method, code: String(code), durationMs: performance.now() - startedAt })
    }
  }

  respond(id: ServerRequestId, result?: unknown, error?: { code: number; message: string }): void {
    // Throws as well after a break, since `disconnect` empties the set.
    if (!this.incoming.delete(id)) throw new Error('Request expired or already answered')
    // An undefined result disappears in the JSON, leaving a line with just the id.
    this.send(error ? { id, error } : { id, result })
  }

  /** For a request that the runtime has withdrawn. */
  forgetRequest(id: ServerRequestId): void {
    this.incoming.delete(id)
  }

  /** Ends the process with all that it started. After a failure, a further call tries again. */
  stop(): Promise<void> {
    return this.stopping.run(async () => {
      if (!this.process || this.phase === 'gone') return
      this.isStopWanted = true
      try {
        await this.process.stop()
      } finally {
        // Runs also when the process didn't close in time. If its exit was heard during the stop,
        // that has already disconnected and this call does nothing.
        this.disconnect('RUNTIME_STOPPED', 'Runtime stopped')
      }
      // Its process id may be given to somebody else from now on.
      this.phase = 'gone'
    })
  }

  private send(message: object): void {
    // JSON escapes line breaks inside strings, so one message is one line.
    if (this.connected) this.process?.child.stdin.write(`${JSON.stringify(message)}\n`)
  }

  private receive(chunk: string): void {
    if (this.phase !== 'connected') return
    this.unreadBytes += Buffer.byteLength(chunk)
    if (this.unreadBytes > maxUnreadBytes) {
      this.disconnect('RUNTIME_MESSAGE_LIMIT', 'Runtime message limit exceeded')
      return
    }
    this.unread += chunk
    // Only the new chunk is searched, so that a long line costs its length and not the square of it.
    if (!chunk.includes('\n')) return
    // With `{"a"` unread and `:1}\n{"b` arriving, the line `{"a":1}` is dispatched and `{"b`
    // stays, with 3 bytes counted.
    const lines = this.unread.split('\n')
    this.unread = lines.pop() ?? ''
    this.unreadBytes = Buffer.byteLength(this.unread)
    for (const line of lines) {
      // The phase is checked again for each line, as an earlier one may have ended the connection.
      if (line.trim() && this.phase === 'connected') this.dispatch(parseJson(line))
    }
  }

  /**
   * A message without a method is an answer, one with a method but no id a notification, and one
   * with both a request. A request whose id is neither number nor string is dropped.
   */
  private dispatch(message: unknown): void {
    if (!isRecord(message)) this.disconnect('RUNTIME_PROTOCOL_ERROR', 'Invalid runtime protocol message')
    else if (typeof message.method !== 'string') this.settle(message)
    else if (!('id' in message)) this.events.emit('notification', withParams(message) as RuntimeNotification)
    else if (['number', 'string'].includes(typeof message.id)) this.takeRequest(withParams(message) as ServerRequest)
  }

  private takeRequest(request: ServerRequest): void {
    // Added before anyone is told, because a listener may respond at once and `respond` accepts
    // known ids only.
    this.incoming.add(request.id)
    if (this.events.hasListeners('request')) this.events.emit('request', request)
    else
      this.respond(request.id, undefined, {
        code: rpcErrorCodes.methodNotFound,
        message: 'Interactive requests unavailable',
      })
  }

  private settle({ id, result, error }: Record<string, unknown>): void {
    // An answer to an unknown id is ignored, and if it is an error, no `rpc-error` is emitted for
    // it.
    const answer = this.pending.get(id)?.answer
    if (!answer || !error) {
      answer?.resolve(result)
      return
    }
    this.events.emit('rpc-error', error)
    const { code, message } = fieldsOf(error)
    answer.reject(new RuntimeRpcError(Number(code), String(message ?? '')))
  }

  private disconnect(code: TransportCode, message: string): void {
    // The first cause wins; the later ones that a break brings along, such as the exit after a
    // protocol error, change nothing.
    if (this.phase !== 'connected') return
    this.phase = 'disconnected'
    for (const { method, answer } of this.pending.values()) {
      answer.reject(new RuntimeTransportError(code, message, { method, stage: 'written' }))
    }
    this.incoming.clear()
    this.events.emit('disconnected')
    // Whoever needs to know that it is gone stops it too, and hears of a failure then.
    if (!this.isStopWanted) this.stop().catch(() => {})
  }
}

/**
 * Gives listeners an object as `params` even when the runtime sent none.
 */
function withParams(message: Record<string, unknown>): object {
  return { ...message, params: fieldsOf(message.params) }
}
