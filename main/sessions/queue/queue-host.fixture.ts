/*
 * Provides a host and connections in memory for tests of drafts, queues and sending. A test opens
 * a session, acts through the host's helpers, and then reads `data`, `disk`, `received` or
 * `waits`. Simulated delays run through `wait`, whose names let a test fail or interrupt a chosen
 * stage by means of `at` and `failAt`. Connections write what they send to the host's `received`
 * list, and receipts are answered from that list. The composer, draining and recovery code that
 * runs on top is the real one.
 */
import { onTestFinished } from 'vitest'
import { aConversation } from '../../../common/conversation/conversation.fixture.ts'
import { emptyInteractions, type TurnInput } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import { defaultAppSettings } from '../../../common/settings/index.ts'
import { type ComposerOperation, documentToDraft, isDraftSessionId } from '../../../common/workbench/index.ts'
import { aProject } from '../../../common/workbench/workbench.fixture.ts'
import { newId, systemClock } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { SendHooks } from '../../agent/index.ts'
import type { HomeHost } from '../home/home-host.ts'
import type { SessionEvents } from '../session-dependencies.ts'
import { composerAction } from './composer-action.ts'
import { schedule } from './drain.ts'
import type { SendingConnection, SendingState } from './queue-host.ts'
import { composerOf, draftOf } from './session-records.ts'
import { startRecovery } from './session-recovery.ts'

/**
 * Builds new objects on every call, so that `data` and `disk` do not start out sharing records.
 */
function emptyState(): SendingState {
  return {
    projectId: 'p1',
    sessionId: null,
    locals: [],
    drafts: {},
    composers: {},
    interactions: {},
    userMessages: {},
    pending: {},
    attention: {},
    pins: {},
    browserTasks: {},
    replacedEmptySessions: {},
    managedAttachments: {},
    historyAttachments: {},
    historyAttachmentOwners: {},
  }
}

/** A manager and its connections in memory. Each of their waits has a name, at which a test can step in. */
export class TestHost implements HomeHost {
  owner = 'ada'
  data = emptyState()
  projects: ProjectRecord[]
  sessions: HomeHost['sessions'] = []
  archived = false
  search = ''
  settings = defaultAppSettings()
  readonly runtimes: HomeHost['runtimes'] = new Map()
  readonly recoveries: HomeHost['recoveries'] = new Map()
  readonly stopVersions = new Map<string, number>()
  readonly cloudQueueAccess: HomeHost['cloudQueueAccess'] = new Map()
  readonly queue = new SerialQueue()
  readonly events = new Emitter<SessionEvents>()
  readonly clock = systemClock
  readonly newId = newId
  readonly models = { read: (_: string, model?: string) => this.wait('models', () => (model === 'gone' ? null : {})) }

  /** The state as it was saved last. */
  disk = emptyState()
  /** What the runtime has taken. */
  readonly received: (TurnInput & { as: 'start' | 'steer'; permission: string })[] = []
  readonly waits: string[] = []
  onWait: (name: string) => void = () => {}
  connectReal?: (sessionId: string) => Promise<SendingConnection>

  constructor(readonly folder: string) {
    this.projects = [aProject({ roots: [{ path: folder }] })]
  }

  /**
   * Logs the name, yields once, lets the test's action run and then computes the result. The order
   * matters: an action that throws rejects the wait before `result` has had its effect, and a
   * change the action makes to the host is seen by `result`.
   */
  async wait<T>(name: string, result: () => T = () => undefined as T): Promise<T> {
    this.waits.push(name)
    await Promise.resolve()
    this.onWait(name)
    return result()
  }

  /** Acts at the next wait of that name, once. */
  at(name: string, action: () => unknown): void {
    // Replaces whatever was armed before, so at most one action is pending.
    this.onWait = current => {
      if (current !== name) return
      // Disarmed before acting, so that the action can arm the next one and does not set itself
      // off again.
      this.onWait = () => {}
      action()
    }
  }

  failAt(name: string, error: Error): void {
    this.at(name, () => {
      throw error
    })
  }

  /**
   * `data` is replaced rather than emptied, so work that took a reference earlier still holds the
   * old account's records.
   */
  switchAccount(): void {
    for (const { coordinator } of this.recoveries.values()) coordinator.close()
    this.runtimes.clear()
    this.owner = 'bo'
    this.data = emptyState()
  }

  /**
   * The owner is read after the wait, so a switch made at 'account' already shows in the answer.
   */
  authorize = () => this.wait('account', () => this.owner)
  localAuthorize = this.authorize
  list = () => this.wait('list')
  readSettings = () => this.wait('settings', () => this.settings)
  agentTreeOf: HomeHost['agentTreeOf'] = () => undefined
  waitingAttention = () => undefined

  async persist(): Promise<void> {
    // Copied before the wait: changes made during the write are not in `disk`, and a failed write
    // leaves the previous save there.
    const saved = structuredClone(this.data)
    await this.wait('persist')
    this.disk = saved
  }

  async checkHomeRevision(): Promise<void> {
    if ((await this.authorize()) !== 'ada') throw new DesktopError('SESSION_CHANGED', '账号已变更，请重新打开首页。')
  }

  async createProject({ name, roots, idempotencyKey }: Parameters<HomeHost['createProject']>[0]) {
    const project = aProject({ id: idempotencyKey, name, roots })
    this.projects.push(project)
    return project
  }

  async getRuntime(sessionId: string): Promise<SendingConnection> {
    const held = this.runtimes.get(sessionId)
    if (held) return held
    const connection = this.connectReal ? await this.connectReal(sessionId) : aConnection(this, sessionId)
    // Registered before recovery starts, so a call for the same session during recovery gets this
    // connection.
    this.runtimes.set(sessionId, connection)
    await startRecovery(this, sessionId, connection)
    return connection
  }

  get sessionId(): string {
    return this.data.sessionId ?? ''
  }

  get composer() {
    return composerOf(this.data, this.sessionId)
  }

  /** Each item of the open session's queue as `text:status`. */
  get items(): string[] {
    return this.composer.items.map(({ document, status }) => `${documentToDraft(document).text}:${status}`)
  }

  get sent(): string[] {
    return this.received.map(({ as, text }) => `${as}:${text}`)
  }

  open(sessionId: string): Promise<SendingConnection> {
    this.data.sessionId = sessionId
    return this.getRuntime(sessionId)
  }

  act(operation: ComposerOperation): Promise<void> {
    // Goes through the queue that `schedule` uses too, so actions and drains wait for their place
    // in the same line.
    return this.queue.run(() => composerAction(this, { sessionId: this.sessionId, operation }))
  }

  /**
   * The texts share the session's one draft, so each is enqueued before the next overwrites it.
   */
  async write(...texts: string[]): Promise<void> {
    for (const text of texts) {
      draftOf(this.data, this.sessionId).text = text
      await this.act({ type: 'enqueue' })
    }
  }

  /**
   * Sets the state a finished turn leaves and lets `schedule` react: 'completed' may send the next
   * message, while the other two pause a queue that has items.
   */
  async endTurn(status: 'completed' | 'failed' | 'interrupted' = 'completed', sessionId = this.sessionId) {
    Object.assign((await this.getRuntime(sessionId)).state, { status, turnId: null })
    await schedule(this, sessionId)
  }
}

function aConnection(host: TestHost, sessionId: string): SendingConnection {
  const { data } = host
  // Kept if present, so a new connection to the same session continues with its earlier records.
  data.interactions[sessionId] ??= emptyInteractions()
  data.userMessages[sessionId] ??= {}
  const state = aConversation({
    status: 'idle',
    threadId: isDraftSessionId(sessionId) ? null : sessionId,
    workspace: { path: host.folder, name: 'project', entries: [] },
    interactions: data.interactions[sessionId],
  })
  // `received` belongs to the host, so a later connection can still vouch for what an earlier one
  // sent.
  const hasArrived = (id: string) => host.received.some(message => message.clientUserMessageId === id)
  const receipt = (id: string) =>
    host.wait('receipt', () => ({ state: hasArrived(id) ? 'accepted' : 'rejected' }) as const)

  // Runs the stages of a send as separate waits. Failing 'request' leaves the message unreceived,
  // and its receipt says rejected. Failing 'response' leaves it received and accepted, although
  // the state has not turned to running.
  async function send(as: 'start' | 'steer', input: TurnInput, hooks?: SendHooks): Promise<void> {
    if (as === 'start') {
      // A session without a thread gets one named after the number of connections: `thread-1` if
      // this is the only one.
      state.threadId = await host.wait('thread', () => state.threadId ?? `thread-${host.runtimes.size}`)
      await hooks?.onThreadStarted?.(state.threadId)
    }
    // Awaited before the request, so what the hook does is finished even if the request then
    // fails.
    await hooks?.onMessageDispatch?.(input.clientUserMessageId ?? '')
    await host.wait('request', () => host.received.push({ ...input, as, permission: connection.permission }))
    await host.wait('response', () => Object.assign(state, { status: 'running', turnId: 'turn-1' }))
  }

  const connection: SendingConnection = {
    state,
    projectId: 'p1',
    selectedModel: 'm1',
    connected: true,
    waitingHitl: false,
    permission: 'workspace',
    userMessages: data.userMessages[sessionId],
    events: new Emitter<{ 'recovery-needed': [] }>(),
    start: (input, hooks) => send('start', input, hooks),
    steer: (input, hooks) => send('steer', input, hooks),
    messageReceipt: receipt,
    checkMessageReceipt: receipt,
    hasUserMessage: id => host.wait('history', () => hasArrived(id)),
    modelStatus: () => host.wait('modelStatus'),
    selectModel: () => host.wait('selectModel'),
    // The name doubles as the id, so a test can remove 'a' without looking its id up; equal names
    // give equal ids.
    addAttachment: ({ name, bytes }) =>
      host.wait('stage', () => ({ id: name, name, size: bytes.length, kind: 'file' })),
    restoreAttachments: () => host.wait('restore'),
    renameThread: () => host.wait('rename'),
    close: () => host.wait('close'),
    changed: () => {},
    recoveringModelStreams: 0,
    recoveryModelRequests: [],
    // From here on the answers come without a named wait, so `at` cannot step in.
    recoverModelStreams: async () => {},
    confirmModelCancellation: async () => true,
    reconcileTask: async () => ({ state: 'ready' }),
    fenceRecovery: async () => true,
    stop: async () => {},
  }
  return connection
}

export async function aHost(): Promise<TestHost> {
  const host = new TestHost(await temporaryFolder())
  // The map is read when the test ends, so coordinators added after this call are closed too.
  onTestFinished(() => {
    for (const { coordinator } of host.recoveries.values()) coordinator.close()
  })
  return host
}

export async function anOpenSession(sessionId = 's1') {
  const host = await aHost()
  return { host, connection: await host.open(sessionId) }
}

/** `CODE text` of the refusal, or `done`. */
export function outcomeOf(work: Promise<unknown>): Promise<string> {
  // The promise resolves either way. An error without a code reads like `undefined ENOENT`.
  return work.then(
    () => 'done',
    error => `${error.code} ${error.message}`,
  )
}
