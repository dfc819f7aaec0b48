import { join } from 'node:path'
import {
  type ConversationState,
  defaultConversationState,
  emptyInteractions,
  isActiveStatus,
  type SessionInteractions,
  type UserMessageRecord,
} from '../../../common/conversation/index.ts'
import { DesktopError, isAccountInDoubt } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { type HitlRecords, isHitlOpen } from '../../../common/questions/index.ts'
import type { RuntimeTurn } from '../../../common/runtime/index.ts'
import type { ExecutionPermission } from '../../../common/settings/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { Approvals } from '../approvals/index.ts'
import { hideInternalControlMessages } from '../messages/internal-control.ts'
import { mergeNavigation } from '../messages/merge-history.ts'
import { HitlBroker, settleHitlRecords } from '../questions/index.ts'
import type { ServerRequestId } from '../request-host.ts'
import type { RuntimeClient } from '../runtime-client.ts'
import { BrowserCalls } from '../tools/index.ts'
import type { AgentConnectionDependencies, BrowserMcpConnection } from './dependencies.ts'
import { ErrorTracker } from './error-tracker.ts'
import type { ConnectionEvents } from './events.ts'
import { noRunningModel } from './runtime/running-model.ts'
import type { SubAgentsPort } from './sub-agents-port.ts'
import { noRegisteredTools } from './threads/tool-records.ts'
import { mergeTurnTiming } from './turn-timing.ts'

/** The two operations of the whole connection that its lowest layer sets off. */
interface Lifecycle {
  stop(): Promise<unknown>
  close(): Promise<unknown>
}

/** What the parts of one connection share: whom it serves, what it shows, and the runtime that it has now. */
export class ConnectionContext {
  readonly events = new Emitter<ConnectionEvents>()
  readonly errors = new ErrorTracker()
  readonly pending = new Map<ServerRequestId, unknown>()
  readonly approvals: Approvals = new Approvals(this)
  readonly browserCalls = new BrowserCalls(record => this.events.emit('browserPermission', record))
  readonly hitl: HitlBroker

  state: ConversationState = defaultConversationState()
  /** The account key. Empty before the first `guard`. */
  owner = ''
  /** Moves with every stop, fence and close, and so outdates whatever still waits. */
  epoch = 0
  client: RuntimeClient | null = null
  runningModel = noRunningModel
  playwright: BrowserMcpConnection | undefined
  subAgents: SubAgentsPort | undefined
  registered = noRegisteredTools
  /** A thread that was made but never started, and isn't loaded in the runtime. */
  metadataOnlyThread: string | null = null
  /** Shared with the session manager's state, as `state.interactions` is. */
  userMessages: Record<string, UserMessageRecord> = {}
  userMessageDispatch: Promise<unknown> = Promise.resolve()
  executionRequestId: string | undefined
  stoppingTask: Promise<void> | undefined
  stopUnconfirmed = false
  browserPermissionRevision = 0
  private selectedPermission: ExecutionPermission = 'workspace'
  private mutating = false
  private readonly closes = new Set<Promise<void>>()
  private closeRevision = 0

  constructor(
    readonly dependencies: AgentConnectionDependencies,
    private readonly lifecycle: Lifecycle,
    /** For the connection of a sub-agent: its root, and the root's epoch when the child was made. */
    readonly parent?: { context: ConnectionContext; epoch: number },
  ) {
    this.hitl = new HitlBroker({
      records: () => this.hitlRecords(),
      persist: async () => dependencies.hitlPersist?.(),
      changed: () => this.changed(),
      policy: async () => (await dependencies.hitlPolicy?.()) ?? { hitlWaitMode: 'manual', hitlTimeoutSeconds: 60 },
      diagnostic: diagnostic => {
        console.info('[vrd:hitl]', JSON.stringify(diagnostic))
        this.diagnostic({ kind: 'hitl', ...diagnostic })
      },
    })
  }

  get home(): string {
    return join(this.dependencies.homeRoot, this.owner)
  }

  get attachmentRoot(): string {
    return join(this.home, 'attachments')
  }

  get parentThreadId(): string | undefined {
    return this.parent?.context.state.threadId ?? undefined
  }

  get isMultiAgent(): boolean {
    return this.dependencies.executionPolicy?.multiAgentVersion === 'v2'
  }

  get active(): boolean {
    return isActiveStatus(this.state.status)
  }

  get waitingHitl(): boolean {
    const { turnId, interactions } = this.state
    const records = Object.values(interactions?.hitl ?? {})
    return this.active && records.some(record => record.turnId === turnId && isHitlOpen(record))
  }

  get interactions(): SessionInteractions {
    this.state.interactions ??= emptyInteractions()
    return this.state.interactions
  }

  get permission(): ExecutionPermission {
    return this.selectedPermission
  }

  set permission(permission: ExecutionPermission) {
    if (!['workspace', 'full', 'full_control'].includes(permission)) throw new Error('INVALID_PERMISSION')
    if (permission === this.selectedPermission) return
    this.selectedPermission = permission
    this.browserPermissionRevision++
    this.subAgents?.setPermission(permission)
    this.approvals.permissionChanged()
  }

  async initializePermission(): Promise<void> {
    const fence = this.scope()
    const permission = await this.dependencies.newSessionPermission?.()
    if (permission === undefined) return
    if (!fence.holds) throw new Error('SESSION_CHANGED')
    this.permission = permission
  }

  authorize(): Promise<string> {
    return this.dependencies.authorize()
  }

  /** Comes first in every public operation. A connection never passes from one account to the next with its state. */
  async guard(): Promise<string> {
    const { parent } = this
    // A child without a runtime must not start one of its own.
    if (parent && (!this.client || parent.context.epoch !== parent.epoch || parent.context.client !== this.client)) {
      throw new DesktopError('AGENT_CONNECTION_CHANGED', '子任务连接已更新，请重新打开。')
    }
    const accountKey = await this.authorize().catch(async error => {
      // The account is the same after an outage, and its turn may still be recovered.
      if (!isAccountInDoubt(error)) await this.lifecycle.close()
      throw error
    })
    // A close that is under way would wipe whatever the caller goes on to do.
    if (this.closes.size > 0) return Promise.allSettled(this.closes).then(() => this.guard())
    if (this.owner && this.owner !== accountKey) return this.lifecycle.close().then(() => this.guard())
    this.owner = accountKey
    return accountKey
  }

  async trackClose(close: Promise<void>): Promise<void> {
    this.closes.add(close)
    this.closeRevision++
    try {
      await close
    } finally {
      this.closes.delete(close)
      this.closeRevision++
    }
  }

  /** Outlasts a stop, but no part of a close. */
  untilClosed(): Fence {
    return new Fence(() => [this.closeRevision], 'SESSION_CHANGED', '账户或会话已变更。')
  }

  /** Holds until the account changes or the execution is stopped. */
  scope(message = '账户或会话已变更。'): Fence {
    return new Fence(() => [this.owner, this.epoch], 'SESSION_CHANGED', message)
  }

  /** Holds until then, or until another thread is shown. */
  threadScope(message: string): Fence {
    return new Fence(() => [this.owner, this.epoch, this.state.threadId], 'CANCELLED', message)
  }

  /** Refuses rather than queues: whoever wants an order keeps a queue of their own. */
  async exclusive<T>(work: () => Promise<T>): Promise<T> {
    if (this.mutating) throw new DesktopError('BUSY', '另一项操作正在进行，请稍候。')
    this.mutating = true
    try {
      return await work()
    } finally {
      this.mutating = false
    }
  }

  stop(): Promise<unknown> {
    return this.lifecycle.stop()
  }

  /** An error with a code sets off the stop, and is still shown when the turn has ended. */
  failTurn(code: string, message: string): void {
    this.errors.show(this.state, { message, code, module: 'agent', stage: 'execute', turnId: this.state.turnId })
    this.changed()
  }

  /** What is being stopped must not go on by itself. */
  askForRecovery(): void {
    const { threadId, turnId } = this.state
    if (!this.stoppingTask) this.events.emit('recovery-needed', { threadId, turnId })
  }

  /** Waits for a stop in flight. Its failure is told to whoever asked for it. */
  async afterStop(): Promise<void> {
    await this.stoppingTask?.catch(() => {})
  }

  rememberTurn(turn: Partial<RuntimeTurn>): void {
    const { turnTimings } = this.state
    if (turn.id) this.state.turnTimings = { ...turnTimings, [turn.id]: mergeTurnTiming(turn, turnTimings?.[turn.id]) }
  }

  /** Nothing that waits for the user outlives the execution that asked. */
  interruptInteractions(): void {
    this.browserCalls.retire()
    this.hitl.interrupt()
    this.approvals.declineWaiting()
  }

  forgetRequests(): void {
    this.approvals.declineWaiting()
    for (const id of this.pending.keys()) this.client?.forgetRequest(id)
    this.pending.clear()
    this.state.approvals = []
  }

  diagnostic(failure: unknown): void {
    this.events.emit('diagnostic', failure)
  }

  /** Brings the state into order and publishes it. A new error is reported, and ends the turn that it belongs to. */
  changed(): void {
    const { state } = this
    if (!this.active) state.modelActivity = undefined
    this.reportNewError()
    state.items = hideInternalControlMessages(state.items, this.userMessages)
    if (settleHitlRecords(state.items, () => this.hitlRecords())) this.events.emit('interactions', true)
    state.navigation &&= mergeNavigation(state.navigation, state.items, state.interactions)
    this.events.emit('change')
  }

  private reportNewError(): void {
    const report = this.errors.review(this.state)
    if (!report) return
    this.events.emit('error-report', report)
    // Only what went wrong in an execution has a code. Anything else is a notice, as of the files of an earlier turn.
    if (!report.errorCode || !this.client || !['starting', 'running', 'failed'].includes(this.state.status)) return
    this.errors.recordFailure(this.state, report.message)
    this.stop().catch(error => this.diagnostic(error))
  }

  private hitlRecords(): HitlRecords {
    this.interactions.hitl ??= {}
    return this.interactions.hitl
  }
}
