/*
 * Simulates the agent runtime behind one or more `ScriptedClient`s. A client's request arrives in
 * `serve`, which validates and records it, then answers from `handlers` or through an override
 * that the test queued with `next`. Handlers work on the threads and projects kept here and send
 * notifications through `notify`, which looks up the client that holds the thread. The test moves
 * things on from outside with `endTurn`, `ask` and `notify`. A client must have been created
 * before anything can be sent.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import * as v from 'valibot'
import {
  type CheckedParams,
  type NotificationMethod,
  type Notifications,
  type ProjectRecord,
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
import { fieldsOf } from '../../../lib/pure/records.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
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
  readonly projects: ProjectRecord[] = []
  /** The client that started or resumed each thread last. */
  private readonly holders = new Map<unknown, ScriptedClient>()
  private readonly threads = new Map<string, StoredThread>()
  private readonly received: { method: RequestMethod; params: unknown }[] = []
  /**
   * Overrides still waiting for their request. Two for the same method are used in the order they
   * were queued.
   */
  private readonly ordered: { method: RequestMethod; override: Override }[] = []
  private lastRequestId = 0
  /** Awaited before each request is served. */
  onRequest?: (method: RequestMethod) => unknown

  readonly createClient = (launch: RuntimeLaunch): ScriptedClient => {
    const client: ScriptedClient = new ScriptedClient(launch, async (method, params) => {
      const result = await this.serve(method, params)
      if (method === 'thread/start' || method === 'thread/resume') {
        // Set after the request has succeeded, so a refused start or resume leaves the earlier
        // holder in place.
        this.holders.set(fieldsOf(fieldsOf(result).thread).id, client)
      }
      return result
    })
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
    'thread/list': ({ ancestorThreadId = null, projectId, archived, ...paging }) => {
      // Without an ancestor this lists top-level threads, whose parent is null; with one, its
      // direct children. Archived threads appear just when asked for, and a missing project id
      // matches threads of every project.
      const isWanted = (thread: StoredThread) =>
        thread.parentThreadId === ancestorThreadId &&
        thread.archived === Boolean(archived) &&
        (!projectId || thread.projectId === projectId)
      return pageOf([...this.threads.values()].filter(isWanted), paging)
    },
    'thread/archive': ({ threadId }) => this.change(threadId, { archived: true }),
    'thread/unarchive': ({ threadId }) => this.change(threadId, { archived: false }),
    'project/list': paging => pageOf(this.projects, paging),
    'project/create': ({ name, roots }) => ({ project: this.addProject({ name, roots }) }),
    'project/import': ({ name, roots, threads }) => {
      const { id: projectId } = this.addProject({ name, roots })
      for (const threadId of threads) this.change(threadId, { projectId })
      return {}
    },
    'project/update': ({ projectId, name, metadata }) => {
      // An unknown project is passed over and still answered. An empty name leaves the old one.
      const project = this.projects.find(({ id }) => id === projectId)
      if (project && name) project.name = name
      if (project && metadata) project.metadata = metadata
      return {}
    },
    'thread/turns/list': ({ threadId, ...paging }) => pageOf(this.turnsWithoutItems(threadId), paging),
    'thread/items/list': ({ threadId, turnId, ...paging }) => {
      // Without a turn id the items of all turns form one flat list, which is why each entry
      // carries the id of its turn.
      const turns = this.thread(threadId).turns.filter(({ id }) => !turnId || id === turnId)
      return pageOf(
        turns.flatMap(turn => turn.items.map(item => ({ turnId: turn.id, item }))),
        paging,
      )
    },
    'thread/name/set': ({ threadId, name }) => this.change(threadId, { name }),
    'thread/loaded/list': paging => pageOf([...this.threads.keys()], paging),
    'thread/backgroundTerminals/clean': () => ({}),
    'thread/backgroundTerminals/list': paging => pageOf([], paging),
    'thread/backgroundTerminals/terminate': () => ({}),
    'turn/start': params => {
      const turn = aRuntimeTurn({ status: 'inProgress' })
      this.thread(params.threadId).turns.push(turn)
      // Sent before the message is added. As `notify` copies its parameters, the started turn is
      // announced without items, while the answer below already contains the message.
      this.notify('turn/started', { threadId: params.threadId, turn })
      this.takeMessage(turn, params)
      return { turn }
    },
    'turn/steer': params => {
      // The message joins the thread's last turn, whichever turn the request names.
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

  /** Of all requests so far. */
  get methods(): RequestMethod[] {
    return this.received.map(({ method }) => method)
  }

  /**
   * Returns the stored object itself, so a test that changes it changes later answers as well. An
   * id already in use replaces that thread.
   */
  addThread(given: Partial<RuntimeThread>): StoredThread {
    const thread = aRuntimeThread(given)
    this.threads.set(thread.id, thread)
    return thread
  }

  addProject(given: Pick<ProjectRecord, 'name' | 'roots'>): ProjectRecord {
    const project = { id: randomUUID(), metadata: {}, updatedAt: 0, position: this.projects.length, ...given }
    this.projects.push(project)
    return project
  }

  /**
   * Gives the parameters as the schema returned them, oldest request first, including requests
   * that were refused or lost.
   */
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
    // The usual work is not called, so a refused request leaves threads and projects as they were.
    this.next(method, () => Promise.reject(new RuntimeRpcError(code, message)))
  }

  /** The work is done, but the client's time runs out. */
  loseNextAnswer(method: RequestMethod): void {
    this.next(method, usual => {
      // Done first, so its changes stay and its notifications have gone out by the time the caller
      // sees a timeout.
      usual()
      throw new RuntimeTransportError('RUNTIME_TIMEOUT', 'Runtime request timed out', { method, stage: 'written' })
    })
  }

  /** The work is done when `arrived` settles, and the answer is kept back until `release`. */
  holdNextAnswer(method: RequestMethod): { arrived: Promise<void>; release(): void } {
    const arrived = deferred()
    const released = deferred()
    this.next(method, usual => {
      // Copied at this moment, so what happens to the thread while the answer is held does not
      // show in it. If the usual work throws, the request fails at once and `arrived` does not
      // settle.
      const result = structuredClone(usual())
      arrived.resolve()
      return released.promise.then(() => result)
    })
    // Releasing before the request has come is allowed; its answer is then not held back.
    return { arrived: arrived.promise, release: () => released.resolve() }
  }

  notify<Method extends NotificationMethod>(method: Method, params: Notifications[Method]): void {
    const client = this.clientFor(params)
    // Dropped without an error when the client is not connected. The copy keeps later changes to a
    // turn or item out of what was already sent.
    if (client.connected) client.events.emit('notification', structuredClone({ method, params }) as RuntimeNotification)
  }

  ask<Method extends ServerRequestMethod>(method: Method, params: ServerRequest<Method>['params']): Promise<Reply> {
    // The counter is shared by all clients of this runtime, so an id does not come up again after
    // a restart.
    return this.clientFor(params).ask({ id: ++this.lastRequestId, method, params } as ServerRequest)
  }

  /**
   * Ends the thread's last turn in place and announces it. The default times fit together, one
   * second and 1000 ms, and `end` may replace them or the status, as an interruption does.
   */
  endTurn(threadId: string, end: Partial<RuntimeTurn> = {}): void {
    const turn = this.latestTurn(threadId)
    Object.assign(turn, { status: 'completed', completedAt: turn.startedAt + 1, durationMs: 1000 }, end)
    this.notify('turn/completed', { threadId, turn })
  }

  private async serve(method: RequestMethod, unchecked: unknown): Promise<unknown> {
    // Parsing, recording and claiming the override happen before the first await, thus in the
    // order in which requests are made. A request that fails its schema throws here: it is not
    // recorded and uses up no override.
    const params = v.parse(paramSchemas[method], unchecked)
    this.received.push({ method, params })
    const index = this.ordered.findIndex(order => order.method === method)
    const order = index < 0 ? undefined : this.ordered.splice(index, 1)[0]
    // A real answer never comes within the caller's turn of the event loop.
    await setImmediate()
    // The override is claimed by now, so one queued inside `onRequest` applies to a later request.
    // The handler is looked up afterwards, and one replaced there takes effect at once.
    await this.onRequest?.(method)
    // Wrapped in a function so that an override decides whether and when the work is done.
    const usual = () => {
      const handler = this.handlers[method]
      if (!handler) throw new RuntimeRpcError(rpcErrorCodes.methodNotFound, method)
      return handler(params as never)
    }
    return order ? order.override(usual) : usual()
  }

  private clientFor(params: object): ScriptedClient {
    // After a restart the old holder is disconnected. Until the thread is resumed, its messages go
    // to the latest client, as do those without a known thread.
    const holder = this.holders.get(fieldsOf(params).threadId)
    return holder?.connected ? holder : this.client
  }

  private change(threadId: string, changes: Partial<RuntimeThread>) {
    Object.assign(this.thread(threadId), changes)
    return {}
  }

  /**
   * Serves both starting and steering. The item joins the stored turn before its notification, so
   * a listener that reads the thread in response finds it.
   */
  private takeMessage(turn: RuntimeTurn, { threadId, clientUserMessageId, input }: CheckedParams<'turn/start'>): void {
    const item = aRuntimeItem('userMessage', { clientId: clientUserMessageId ?? null, content: input })
    turn.items.push(item)
    this.notify('item/completed', { threadId, turnId: turn.id, item })
  }

  private thread(threadId: string): StoredThread {
    const thread = this.threads.get(threadId)
    // Handlers that look up a thread share this refusal, which reaches the caller as a failed
    // request.
    if (!thread) throw new RuntimeRpcError(rpcErrorCodes.invalidRequest, threadNotFoundText + threadId)
    return thread
  }

  private describe(threadId: string, withTurns: boolean): RuntimeThread {
    const { turns, ...thread } = this.thread(threadId)
    // Without turns the field is left out altogether, not sent as an empty list.
    return withTurns ? { ...thread, turns } : thread
  }

  private turnsWithoutItems(threadId: string): RuntimeTurn[] {
    // Copies with emptied items; the stored turns keep theirs for `thread/items/list`.
    return this.thread(threadId).turns.map(turn => ({ ...turn, items: [] }))
  }

  private latestTurn(threadId: string): RuntimeTurn {
    const turn = this.thread(threadId).turns.at(-1)
    if (!turn) throw new Error('The thread has no turn')
    return turn
  }
}
