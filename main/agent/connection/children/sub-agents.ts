/*
 * Follows the agent tree of one root thread and gives its children connections whose events flow
 * back into the root connection. `setUp` binds a tree and its summaries to the thread now shown,
 * and a single `followed` record holds both, so they are replaced and disposed together. Runtime
 * notifications go to both, while a server request goes to the child whose thread it names, after
 * setting up the tree if there is none. Interrupts pass through the tree, and the busy checks ask
 * the tree and the child connections what is still running.
 */
import {
  type AgentTreeView,
  agentTreeStatus,
  isActiveStatus,
  isWaitingForInput,
} from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import type { ControlReceipt, RuntimeNotification, ServerRequest } from '../../../../common/runtime/index.ts'
import type { ExecutionPermission } from '../../../../common/settings/index.ts'
import { newId, systemClock } from '../../../../lib/pure/clock.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import {
  type AgentControlRequest,
  AgentTree,
  isOpenReceipt,
  notInTree,
  type RootLink,
  SubAgentSummaries,
} from '../../sub-agents/index.ts'
import type { ConnectionContext } from '../context.ts'
import type { SubAgentsPort } from '../sub-agents-port.ts'
import { longRequestMs } from '../threads/thread-queries.ts'
import type { TurnStopper } from '../turns/turn-stopper.ts'
import { ChildConnection } from './child-connection.ts'

/** Of one root thread on one runtime. */
interface Followed {
  rootThreadId: string
  /**
   * The root's epoch when the tree was set up. It doesn't move along with the context's own epoch.
   */
  connectionEpoch: number
  tree: AgentTree<ChildConnection>
  summaries: SubAgentSummaries
}

/**
 * Child events that reach the root's listeners unchanged. `change` isn't among them, because
 * `newTree` turns it into a `nodeChanged` call on the tree.
 */
const forwardedEvents = ['diagnostic', 'error-report', 'telemetry', 'interactions', 'user-message-accepted'] as const

/** Joins a root connection with the agent tree and the summaries of its thread, and gives each child a connection. */
export class SubAgents implements SubAgentsPort {
  private followed: Followed | undefined

  constructor(
    private readonly context: ConnectionContext,
    private readonly stopper: TurnStopper,
  ) {}

  get tree(): AgentTree<ChildConnection> | undefined {
    return this.followed?.tree
  }
  get summaries(): SubAgentSummaries | undefined {
    return this.followed?.summaries
  }
  get children(): ChildConnection[] {
    return this.tree?.drivers ?? []
  }

  /**
   * Undefined without a followed tree or an execution policy. The selected state is copied one
   * level deep, so anything nested in it is still shared with the tree.
   */
  view(): AgentTreeView | undefined {
    const { state, dependencies } = this.context
    if (!this.followed || !dependencies.executionPolicy) return undefined
    const { tree, summaries, rootThreadId, connectionEpoch } = this.followed
    const nodes = tree.summaries()
    return {
      rootThreadId,
      connectionEpoch,
      maxConcurrentSubagents: dependencies.executionPolicy.maxConcurrentSubagents,
      summary: summaries.snapshot,
      symbolsByThreadId: dependencies.agentSymbols?.snapshot() ?? {},
      nodes,
      selectedThreadId: tree.selectedThreadId,
      selectedState: tree.selectedState && { ...tree.selectedState },
      receipts: tree.controlReceipts,
      error: tree.loadError,
      treeStatus: agentTreeStatus(state, nodes, Boolean(tree.loadError)),
    }
  }

  async setUp(): Promise<void> {
    const { client, state, isMultiAgent, epoch } = this.context
    // A thread that is already followed keeps its tree, so repeated calls are harmless to its
    // selection and receipts.
    if (!isMultiAgent || !client || !state.threadId || this.followed?.rootThreadId === state.threadId) return
    this.dispose()
    const link = linkTo(this.context, client, state.threadId)
    const tree = this.newTree(link)
    const summaries = new SubAgentSummaries({ ...link, directory: state.workspace?.path ?? '' })
    // Recorded before the first sync, so that notifications and requests arriving while it runs
    // already find the tree.
    this.followed = { rootThreadId: state.threadId, connectionEpoch: epoch, tree, summaries }
    summaries.invalidate()
    // The tree shows its failure and tries again. One child that can't be read mustn't close the whole conversation.
    await tree.sync().catch(async error => {
      // Throws when the account, client, epoch or thread has changed meanwhile, and `setUp` then
      // fails. Otherwise the failure ends as a diagnostic and the tree stays in place.
      await link.check()
      this.reportTreeFailure(error)
    })
  }

  dispose(): void {
    const { followed } = this
    // Cleared before the disposal, so whatever asks for the tree from here on finds none, and
    // `setUp` can follow the same thread anew.
    this.followed = undefined
    followed?.tree.dispose()
    followed?.summaries.dispose()
  }

  notification(message: RuntimeNotification): void {
    this.summaries?.notification(message)
    this.tree?.notification(message).catch(error => this.reportTreeFailure(error))
  }

  async request(request: ServerRequest): Promise<void> {
    const child = await this.requestNode(request.params.threadId)
    child.request(request)
  }

  async requestNode(threadId: string): Promise<ChildConnection> {
    if (!this.tree) await this.setUp()
    // `setUp` returns quietly when there is no client, no thread or no multi-agent policy, so the
    // tree can still be missing here.
    if (!this.tree) throw notInTree()
    return this.tree.driver(threadId)
  }

  setPermission(permission: ExecutionPermission): void {
    // Assigning runs each child's own `permission` setter, which tells that child's approvals and
    // ignores an unchanged value.
    for (const { context } of this.children) context.permission = permission
  }

  /**
   * Names the root thread as both root and target, under a new action id. Unlike `control`, it
   * neither calls `guard` nor cleans up afterwards. Undefined means that no tree is followed.
   */
  async interrupt(expectedTurnId: string | null): Promise<ControlReceipt | undefined> {
    if (!this.followed) return undefined
    const { tree, rootThreadId } = this.followed
    const target = { rootThreadId, targetThreadId: rootThreadId, expectedTurnId }
    return tree.control({ ...target, operation: 'interrupt', clientActionId: newId(), input: [] })
  }

  /** Interrupts the whole tree and, unlike a stop, leaves the runtime running. */
  async control(request: AgentControlRequest): Promise<ControlReceipt> {
    const { context } = this
    const { operation, rootThreadId, targetThreadId } = request
    // Root `A` with target `B` is refused even while `A` is shown; only `A` with target `A`
    // passes.
    if (operation !== 'interrupt' || rootThreadId !== context.state.threadId || targetThreadId !== rootThreadId) {
      throw new DesktopError('AGENT_ROOT_ONLY', '请通过主对话操作这项任务。')
    }
    // `guard` may close the connection over a changed account, so the tree is looked up only after
    // it.
    await context.guard()
    if (!this.tree) throw new DesktopError('AGENT_RUNTIME_REQUIRED', '请先打开协同任务。')
    const receipt = await this.tree.control(request)
    // Resources are cleaned only once the tree reports a completed stop. Any other receipt goes
    // back as it is, with everything left in place.
    if (receipt.status !== 'stopped') return receipt
    await this.stopper.cleanAgentResources(false)
    await this.cleanChildren()
    await context.dependencies.browserAdapter?.cancelAgent?.(rootThreadId)
    return receipt
  }

  /** The root cancels the browser work of its whole task itself. One child's failure spares no other. */
  async cleanChildren(): Promise<void> {
    const outcomes = await Promise.allSettled(this.children.map(child => child.cleanAgentResources(false)))
    // Throws the first failure in the order of the children, but only after every cleanup has
    // settled.
    for (const outcome of outcomes) {
      if (outcome.status === 'rejected') throw outcome.reason
    }
  }

  async isTreeBusy(): Promise<boolean> {
    const { tree } = this
    if (!tree) return false
    await tree.sync().catch(error => this.reportTreeFailure(error))
    const isWorking = tree.summaries().some(it => it.activeTurnId || it.waitingInput || isActiveStatus(it.status))
    // The tree may have been replaced or disposed during the sync, or may have failed to load.
    // Either counts as busy: with no working node but a `loadError`, the answer is still true.
    const isUnknown = tree !== this.tree || tree.loadError !== undefined
    return isUnknown || isWorking || tree.controlReceipts.some(isOpenReceipt)
  }

  async hasBusyChild(): Promise<boolean> {
    for (const child of this.children) {
      // The background check is awaited only for a child that is neither active nor waiting for
      // input, and the first busy child ends the loop.
      if (child.context.active || isWaitingForInput(child.state) || (await child.developmentBackgroundBusy()))
        return true
    }
    return false
  }

  private reportTreeFailure(error: unknown): void {
    this.context.diagnostic({ kind: 'agent-tree', code: messageOf(error) || 'AGENT_SYNC_FAILED' })
  }

  private newTree(link: RootLink): AgentTree<ChildConnection> {
    const { context: root } = this
    // Without stored read marks, this tree gets an empty object of its own and persisting does
    // nothing.
    const { agentReads = {}, agentReadPersist = () => {}, agentSymbols } = root.dependencies
    const tree: AgentTree<ChildConnection> = new AgentTree({
      ...link,
      clock: systemClock,
      readState: agentReads,
      persistRead: agentReadPersist,
      ensureSymbol: threadId => agentSymbols?.ensure(threadId).catch(error => root.diagnostic(error)),
      create(threadId) {
        const child = new ChildConnection({ root, link, threadId })
        const { events } = child.context
        // The callback reads `tree` only when a child changes, by which time the constant is
        // assigned.
        events.on('change', () => tree.nodeChanged(threadId))
        for (const name of forwardedEvents) events.on(name, (...values) => root.events.emit(name, ...values))
        return child
      },
    })
    return tree
  }
}

function linkTo(context: ConnectionContext, client: RuntimeClient, rootThreadId: string): RootLink {
  const { owner } = context
  // Taken when the link is made, so the link stays tied to the owner, epoch and thread of that
  // moment.
  const fence = context.threadScope('AGENT_CONNECTION_CHANGED')
  return {
    rootThreadId,
    // Bound to the client passed in, so a request from an old tree never reaches a runtime that
    // replaced it.
    rpc: (method, params) => client.request(method, params, longRequestMs),
    changed: () => context.events.emit('agent-change'),
    // Never `guard`: a stop waits for the tree, and `guard` may wait for that stop.
    async check() {
      // Awaited before the comparison, so that a change during the authorization is noticed too.
      // If a stop moves the epoch from 3 to 4 meanwhile, the fence no longer holds and the check
      // throws.
      const accountKey = await context.authorize()
      if (accountKey !== owner || context.client !== client || !fence.holds) throw new Error('AGENT_CONNECTION_CHANGED')
    },
  }
}
