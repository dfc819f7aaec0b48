/*
 * Replaces the transport of `RuntimeClient` with promises in memory. A request goes to the `serve`
 * function and waits in `unanswered` until that settles or the client exits. In the other
 * direction `ask` emits a server request and waits in `asked` until the application calls
 * `respond`. `stop` and `crash` share one exit path and differ in the error code and in whether
 * the exit was expected.
 */
import type { RequestMethod, RequestParams, RequestResult, ServerRequest } from '../../../common/runtime/index.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { RuntimeClient } from '../../../main/agent/runtime-client.ts'
import { RuntimeTransportError, type TransportCode } from '../../../main/agent/runtime-errors.ts'
import type { RuntimeLaunch } from '../../../main/agent/runtime-process.ts'

export interface Reply {
  result?: unknown
  error?: { code: number; message: string }
}

type Serve = (method: RequestMethod, params: unknown) => Promise<unknown>

/** A client without a process: its requests are served by a function, and the test plays the runtime's side. */
export class ScriptedClient extends RuntimeClient {
  private readonly unanswered = new Set<{ method: string; answer: Deferred<unknown> }>()
  private readonly asked = new Map<ServerRequest['id'], Deferred<Reply>>()
  private isRunning = false

  constructor(
    readonly launchedWith: RuntimeLaunch,
    private readonly serve: Serve,
  ) {
    super(launchedWith, 'test')
  }

  override get connected(): boolean {
    return this.isRunning
  }

  override start(): Promise<unknown> {
    this.isRunning = true
    return this.request('initialize', { clientInfo: { name: 'virelo_desktop' } })
  }

  override async request<Method extends RequestMethod>(method: Method, params: RequestParams<Method>) {
    // The stage `prepared` tells the caller that the request did not leave, unlike `written` in
    // `exit`.
    if (!this.isRunning) {
      throw new RuntimeTransportError('RUNTIME_DISCONNECTED', 'Runtime not connected', { method, stage: 'prepared' })
    }
    const request = { method, answer: deferred<unknown>() }
    this.unanswered.add(request)
    // Answer and exit race for the same deferred. If the client exits first, the request has
    // already failed and a later result changes nothing.
    this.serve(method, params).then(request.answer.resolve, request.answer.reject)
    try {
      // A copy, as if it had been sent: the caller can't change the runtime's records through it,
      // nor see their later changes.
      return structuredClone(await request.answer.promise) as RequestResult<Method>
    } finally {
      this.unanswered.delete(request)
    }
  }

  override respond(id: ServerRequest['id'], result?: unknown, error?: Reply['error']): void {
    const reply = this.asked.get(id)
    if (!reply) throw new Error('Request expired or already answered')
    // Removed before resolving, so a second response to the same id throws.
    this.asked.delete(id)
    reply.resolve(error ? { error } : { result })
  }

  override forgetRequest(id: ServerRequest['id']): void {
    this.asked.delete(id)
  }

  override async stop(): Promise<void> {
    this.exit('RUNTIME_STOPPED')
  }

  ask(request: ServerRequest): Promise<Reply> {
    const reply = deferred<Reply>()
    // Registered before the event goes out, because a listener may respond at once.
    this.asked.set(request.id, reply)
    this.events.emit('request', request)
    return reply.promise
  }

  crash(): void {
    this.exit('RUNTIME_DISCONNECTED')
  }

  private exit(code: TransportCode): void {
    // Makes a second `stop` or `crash` harmless: the events are emitted once per start.
    if (!this.isRunning) return
    this.isRunning = false
    this.events.emit('process-exit', { exitCode: null, expected: code === 'RUNTIME_STOPPED' })
    for (const { method, answer } of this.unanswered) {
      answer.reject(new RuntimeTransportError(code, 'Runtime disconnected', { method, stage: 'written' }))
    }
    // The promises of open `ask` calls stay unsettled from here on, and a late `respond` throws.
    this.asked.clear()
    this.events.emit('disconnected')
  }
}
