import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { Emitter } from '../../lib/pure/emitter.ts'
import { type Deferred, deferred } from '../../lib/pure/waiting/deferred.ts'

type Method = keyof ProtocolMapping.Commands
type Params<M extends Method> = ProtocolMapping.Commands[M]['paramsType']
type Result<M extends Method> = ProtocolMapping.Commands[M]['returnType']

export interface SessionEvents extends ProtocolMapping.Events {
  /** A target was attached below this session. */
  attached: [child: Session, waiting: boolean]
  /** Each event of the protocol once more, for whoever passes them on. */
  message: [method: string, params: unknown]
  ended: []
}

export interface IncomingMessage {
  id?: number
  sessionId?: string
  method?: keyof ProtocolMapping.Events
  params?: unknown
  result?: unknown
  error?: { message: string }
}

/** The debugging protocol's conversation with one target, or with the browser itself. */
export class Session {
  readonly events = new Emitter<SessionEvents>()
  private readonly calls = new Map<number, { method: string; answer: Deferred<unknown> }>()
  private hasEnded = false

  /** `write` returns the id under which the call went out. */
  constructor(
    private readonly write: (method: string, params: unknown) => number,
    readonly id?: string,
    readonly target?: Protocol.Target.TargetInfo,
  ) {}

  /** Empty for the browser's own session. A window's id is also that of its main frame. */
  get targetId(): string {
    return this.target?.targetId ?? ''
  }

  get ended(): boolean {
    return this.hasEnded
  }

  send<M extends Method>(method: M, ...[params]: Params<M>): Promise<Result<M>> {
    if (this.hasEnded) return Promise.reject(new Error(`${method}: the target has gone`))
    const answer = deferred<unknown>()
    this.calls.set(this.write(method, params), { method, answer })
    return answer.promise as Promise<Result<M>>
  }

  /** For a call that fails only when its target has gone, which `ended` tells. */
  post<M extends Method>(method: M, ...params: Params<M>): void {
    this.send(method, ...params).catch(() => {})
  }

  /** Awaits the expression, and throws what it throws. */
  async evaluate(
    expression: string,
    options?: Omit<Protocol.Runtime.EvaluateRequest, 'expression'>,
  ): Promise<Protocol.Runtime.RemoteObject> {
    const request = { expression, awaitPromise: true, returnByValue: true, ...options }
    const { result, exceptionDetails: failure } = await this.send('Runtime.evaluate', request)
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return result
  }

  receive({ id, method, params, result, error }: IncomingMessage): void {
    if (method) {
      this.events.emit(method, ...([params] as ProtocolMapping.Events[typeof method]))
      this.events.emit('message', method, params)
      return
    }
    const call = this.calls.get(id ?? 0)
    this.calls.delete(id ?? 0)
    if (error) call?.answer.reject(new Error(`${call.method}: ${error.message}`))
    else call?.answer.resolve(result)
  }

  end(): void {
    if (this.hasEnded) return
    this.hasEnded = true
    for (const { method, answer } of this.calls.values()) answer.reject(new Error(`${method}: the target has gone`))
    this.calls.clear()
    this.events.emit('ended')
  }
}
