import { setImmediate } from 'node:timers/promises'
import * as v from 'valibot'
import {
  type CheckedParams,
  type NotificationMethod,
  type Notifications,
  paramSchemas,
  type RequestMethod,
  type RequestResult,
  type RuntimeNotification,
  type RuntimeThread,
  type RuntimeTurn,
  rpcErrorCodes,
  type ServerRequest,
  type ServerRequestMethod,
  threadNotFoundText,
} from '../../../common/runtime/index.ts'
import { deferred } from '../../../lib/pure/deferred.ts'
import { RuntimeRpcError, RuntimeTransportError } from '../../../main/agent/runtime-errors.ts'
import type { RuntimeLaunch } from '../../../main/agent/runtime-process.ts'
import { aRuntimeItem, aRuntimeThread, aRuntimeTurn, pageOf, type StoredThread } from './records.ts'
import { type Reply, ScriptedClient } from './scripted-client.ts'

type Handlers = { [Method in RequestMethod]?: (params: CheckedParams<Method>) => RequestResult<Method> }

/** Gets the function that does what the runtime would have done, and may call it or not. */
type Override = (usual: () => unknown) => unknown

/**
 * Plays what the real runtime never does: refusals, lost and late answers, threads of an older kind, every notification.
 * Left alone it keeps threads and begins turns. A turn goes on only as the test says. Threads outlast a client.
 */
export class ScriptedRuntime {
  readonly clients: ScriptedClient[] = []
  private readonly threads = new Map<string, StoredThread>()
  private readonly received: { method: RequestMethod; params: unknown }[] = []
  private readonly ordered: { method: RequestMethod; override: Override }[] = []
  private lastRequestId = 0
  /** Awaited before each request is served. */
  onRequest?: (method: RequestMethod) => unknown

  readonly createClient = (launch: RuntimeLaunch): ScriptedClient => {
    const client = new ScriptedClient(launch, (method, params) => this.serve(method, params))
    this.clients.push(client)
    return client
  }

  /** The usual answers. A test may replace one for good. */
  readonly handlers: Handlers = {
    initialize: () => ({ protocolVersion: '1' }),
    'agent/capabilities/read': () => ({
      protocolVersion: 1,
      observesChildren: true,
      controlOperations: ['message', 'followup', 'interrupt'],
    }),
    'thread/start': ({ cwd, projectId }) => ({
      thread: this.addThread({ cwd: cwd ?? '', projectId: projectId ?? null }),
    }),
    'thread/read': ({ threadId, includeTurns }) => ({ thread: this.describe(threadId, Boolean(includeTurns)) }),
    'thread/resume': ({ threadId, excludeTurns, initialTurnsPage }) => ({
      thread: this.describe(threadId, !excludeTurns),
      ...(initialTurnsPage && { initialTurnsPage: pageOf(this.turnsWithoutItems(threadId), initialTurnsPage) }),
    }),
    'thread/list': ({ ancestorThreadId, ...paging }) =>
      pageOf(
        [...this.threads.values()].filter(thread => thread.parentThreadId === (ancestorThreadId ?? null)),
        paging,
      ),
    'thread/turns/list': ({ threadId, ...paging }) => pageOf(this.turnsWithoutItems(threadId), paging),
    'thread/items/list': ({ threadId, turnId, ...paging }) => {
      const turns = this.thread(threadId).turns.filter(({ id }) => !turnId || id === turnId)
      return pageOf(
        turns.flatMap(turn => turn.items.map(item => ({ turnId: turn.id, item }))),
        paging,
      )
    },
    'thread/name/set': () => ({}),
    'thread/loaded/list': paging => pageOf([...this.threads.keys()], paging),
    'thread/backgroundTerminals/clean': () => ({}),
    'thread/backgroundTerminals/list': paging => pageOf([], paging),
    'thread/backgroundTerminals/terminate': () => ({}),
    'turn/start': params => {
      const turn = aRuntimeTurn({ status: 'inProgress' })
      this.thread(params.threadId).turns.push(turn)
      this.notify('turn/started', { threadId: params.threadId, turn })
      this.takeMessage(turn, params)
      return { turn }
    },
    'turn/steer': params => {
      this.takeMessage(this.latestTurn(params.threadId), params)
      return {}
    },
    'turn/interrupt': ({ threadId }) => {
      this.endTurn(threadId, { status: 'interrupted' })
      return {}
    },
    'turn/receipt': () => ({ state: 'unknown' }),
    'turn/recover': () => ({ state: 'ready' }),
  }

  /** The latest one. */
  get client(): ScriptedClient {
    const client = this.clients.at(-1)
    if (!client) throw new Error('No runtime was started')
    return client
  }

  addThread(given: Partial<RuntimeThread>): StoredThread {
    const thread = aRuntimeThread(given)
    this.threads.set(thread.id, thread)
    return thread
  }

  requests<Method extends RequestMethod>(method: Method): CheckedParams<Method>[] {
    return this.received
      .filter(request => request.method === method)
      .map(({ params }) => params as CheckedParams<Method>)
  }

  /** Orders what becomes of the next request of this method. */
  next(method: RequestMethod, override: Override): void {
    this.ordered.push({ method, override })
  }

  refuseNext(method: RequestMethod, message: string, code: number = rpcErrorCodes.invalidRequest): void {
    this.next(method, () => Promise.reject(new RuntimeRpcError(code, message)))
  }

  /** The work is done, but the client's time runs out. */
  loseNextAnswer(method: RequestMethod): void {
    this.next(method, usual => {
      usual()
      throw new RuntimeTransportError('RUNTIME_TIMEOUT', 'Runtime request timed out', { method, stage: 'written' })
    })
  }

  /** The work is done when `arrived` settles, and the answer is kept back until `release`. */
  holdNextAnswer(method: RequestMethod): { arrived: Promise<void>; release(): void } {
    const [arrived, released] = [deferred(), deferred()]
    this.next(method, usual => {
      const result = structuredClone(usual())
      arrived.resolve()
      return released.promise.then(() => result)
    })
    return { arrived: arrived.promise, release: () => released.resolve() }
  }

  notify<Method extends NotificationMethod>(method: Method, params: Notifications[Method]): void {
    if (this.client.connected)
      this.client.events.emit('notification', structuredClone({ method, params }) as RuntimeNotification)
  }

  ask<Method extends ServerRequestMethod>(method: Method, params: ServerRequest<Method>['params']): Promise<Reply> {
    return this.client.ask({ id: ++this.lastRequestId, method, params } as ServerRequest)
  }

  endTurn(threadId: string, end: Partial<RuntimeTurn> = {}): void {
    const turn = this.latestTurn(threadId)
    Object.assign(turn, { status: 'completed', completedAt: turn.startedAt + 1, durationMs: 1000 }, end)
    this.notify('turn/completed', { threadId, turn })
  }

  private async serve(method: RequestMethod, unchecked: unknown): Promise<unknown> {
    const params = v.parse(paramSchemas[method], unchecked)
    this.received.push({ method, params })
    const index = this.ordered.findIndex(order => order.method === method)
    const order = index < 0 ? undefined : this.ordered.splice(index, 1)[0]
    // A real answer never comes within the caller's turn of the event loop.
    await setImmediate()
    await this.onRequest?.(method)
    const usual = () => {
      const handler = this.handlers[method]
      if (!handler) throw new RuntimeRpcError(rpcErrorCodes.methodNotFound, method)
      return handler(params as never)
    }
    return order ? order.override(usual) : usual()
  }

  private takeMessage(turn: RuntimeTurn, { threadId, clientUserMessageId, input }: CheckedParams<'turn/start'>): void {
    const item = aRuntimeItem('userMessage', { clientId: clientUserMessageId ?? null, content: input })
    turn.items.push(item)
    this.notify('item/completed', { threadId, turnId: turn.id, item })
  }

  private thread(threadId: string): StoredThread {
    const thread = this.threads.get(threadId)
    if (!thread) throw new RuntimeRpcError(rpcErrorCodes.invalidRequest, threadNotFoundText + threadId)
    return thread
  }

  private describe(threadId: string, withTurns: boolean): RuntimeThread {
    const { turns, ...thread } = this.thread(threadId)
    return withTurns ? { ...thread, turns } : thread
  }

  private turnsWithoutItems(threadId: string): RuntimeTurn[] {
    return this.thread(threadId).turns.map(turn => ({ ...turn, items: [] }))
  }

  private latestTurn(threadId: string): RuntimeTurn {
    const turn = this.thread(threadId).turns.at(-1)
    if (!turn) throw new Error('The thread has no turn')
    return turn
  }
}
