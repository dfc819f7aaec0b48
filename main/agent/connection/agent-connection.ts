/*
 * Gives the desktop one object per conversation and forwards its calls to parts that share a
 * `ConnectionContext`. State, client, epoch and records live in that context, and the getters read
 * through to it on each access instead of keeping copies. The constructor makes the context, then
 * the parts, then the sub-agents, and each step needs the one before. What the class does by
 * itself is small: renaming, approving, reconciling a question, and the ordered reset behind
 * `close`, after which the same object can be used again.
 */
import {
  type ApprovalInput,
  type ConversationState,
  defaultConversationState,
  type GatewayCancelTarget,
  type TurnInput,
  type UserMessageRecord,
  type Workspace,
} from '../../../common/conversation/index.ts'
import type { AttachmentInput } from '../../../common/files/index.ts'
import type { AgentPolicy, ExecutionPermission } from '../../../common/settings/index.ts'
import type { EventSource } from '../../../lib/pure/emitter.ts'
import type { AttachmentPreviewOptions } from '../messages/attachment-preview.ts'
import type { HitlBroker } from '../questions/index.ts'
import { inspectImage } from '../reading/inspect-image.ts'
import { previewAttachment } from '../reading/preview-attachment.ts'
import { searchConversation } from '../reading/search-conversation.ts'
import { sharingState } from '../reading/sharing-state.ts'
import { reconcileHitl } from '../reconciliation/index.ts'
import type { RuntimeClient } from '../runtime-client.ts'
import type { AgentControlRequest } from '../sub-agents/index.ts'
import { SubAgents } from './children/sub-agents.ts'
import { assembleConnection, type ConnectionParts } from './connection-parts.ts'
import { ConnectionContext } from './context.ts'
import type { AgentConnectionDependencies } from './dependencies.ts'
import type { ConnectionEvents } from './events.ts'
import type { ReconcileRequest } from './threads/thread-opener.ts'
import type { CloudPermission, SendHooks } from './turns/turn-starter.ts'

/** The desktop's side of one conversation with the agent. It only holds its parts and hands on to them. */
export class AgentConnection {
  readonly events: EventSource<ConnectionEvents>
  readonly hitl: HitlBroker
  /**
   * Null, not undefined, when the dependencies name no project. Like the policy, it is fixed for
   * the life of the object and outlasts a `close`.
   */
  readonly projectId: string | null
  readonly executionPolicy: AgentPolicy | undefined
  private readonly context: ConnectionContext
  private readonly parts: ConnectionParts
  private readonly subAgents: SubAgents

  constructor(dependencies: AgentConnectionDependencies) {
    // The callbacks are closures because `parts` doesn't exist yet. The context may keep them but
    // must not call them before the constructor is through.
    this.context = new ConnectionContext(dependencies, { stop: () => this.stop(), close: () => this.close() })
    this.parts = assembleConnection(this.context)
    this.subAgents = new SubAgents(this.context, this.parts.stopper)
    // Context and sub-agents need each other, so the link back is set last. While the parts are
    // assembled it is still missing, and they can't read it at that point.
    this.context.subAgents = this.subAgents
    // The same objects as in the context. `reset` doesn't replace them here, so a listener stays
    // attached across a `close`.
    this.events = this.context.events
    this.hitl = this.context.hitl
    this.projectId = dependencies.projectId ?? null
    this.executionPolicy = dependencies.executionPolicy
  }

  /** The live record. Whoever changes it calls `changed`. */
  get state(): ConversationState {
    // `reset` assigns a new object, so a reference kept across a `close` shows the old
    // conversation.
    return this.context.state
  }
  get active(): boolean {
    return this.context.active
  }
  get waitingHitl(): boolean {
    return this.context.waitingHitl
  }
  get connected(): boolean {
    // Says only that a client is set. It may still be starting, which `queryClient` checks as
    // well.
    return this.context.client !== null
  }
  /** A runtime that is up anyway, for whoever only wants to read. */
  get queryClient(): RuntimeClient | null {
    // A client can be set before its start is finished. Giving null then keeps a reader from using
    // it too early, and reading never starts a runtime.
    return this.parts.connector.isStarting ? null : this.context.client
  }
  get executionRequestId(): string | undefined {
    return this.context.executionRequestId
  }
  get stopUnconfirmed(): boolean {
    return this.context.stopUnconfirmed
  }
  get historyCursor(): string | null {
    return this.parts.history.historyCursor
  }
  get recoveringModelStreams(): number {
    // Without a gateway on the route there is nothing to recover, so this gives 0 and the list
    // below is empty.
    return this.parts.route.gateway?.pending ?? 0
  }
  get recoveryModelRequests(): GatewayCancelTarget[] {
    return this.parts.route.gateway?.requests ?? []
  }
  /** Only while a thread under the multi-agent policy is loaded in a runtime. */
  get agentTree(): SubAgents['tree'] {
    return this.subAgents.tree
  }
  /** The question brokers of this conversation and of its sub-agents. */
  get brokers(): HitlBroker[] {
    // Built anew on each read, with the own broker first. A list kept by a caller misses children
    // that turn up later.
    return [this.hitl, ...this.subAgents.children.map(({ hitl }) => hitl)]
  }

  get permission(): ExecutionPermission {
    return this.context.permission
  }
  set permission(permission: ExecutionPermission) {
    // A child connection copies this value when it is made, so setting it here doesn't by itself
    // change a child that exists.
    this.context.permission = permission
  }
  get selectedModel(): string | undefined {
    return this.parts.choice.selectedModel
  }
  set selectedModel(selection: string | undefined) {
    // Writes the choice directly, without going through `modelSwitch` as `selectModel` does.
    this.parts.choice.selectedModel = selection
  }
  get cloudPermission(): CloudPermission | undefined {
    return this.parts.starter.cloudPermission
  }
  set cloudPermission(permission: CloudPermission | undefined) {
    this.parts.starter.cloudPermission = permission
  }
  get userMessages(): Record<string, UserMessageRecord> {
    return this.context.userMessages
  }
  set userMessages(records: Record<string, UserMessageRecord>) {
    this.context.userMessages = records
  }

  /**
   * Arrow fields, here and below, keep their `this`, so each can be handed on alone as a callback.
   */
  readonly guard = () => this.context.guard()
  readonly changed = () => this.context.changed()
  readonly connect = () => this.parts.connector.connect()

  readonly snapshot = () => this.parts.workspace.snapshot()
  readonly selectWorkspace = (path: string) => this.parts.workspace.selectWorkspace(path)
  readonly adoptWorkspace = (workspace: Workspace) => this.parts.workspace.adopt(workspace)
  readonly recentWorkspaces = () => this.parts.workspace.recentWorkspaces()
  /**
   * `unknown` obliges the workspace part to narrow the value before it uses it, as with the other
   * paths below typed like this.
   */
  readonly selectRecentWorkspace = (path: unknown) => this.parts.workspace.selectRecentWorkspace(path)
  readonly localPath = (path: unknown) => this.parts.workspace.localPath(path)
  readonly files = (path: unknown) => this.parts.workspace.files(path)
  readonly readFile = (path: unknown) => this.parts.workspace.readFile(path)
  readonly addAttachment = (input: AttachmentInput) => this.parts.workspace.addAttachment(input)
  readonly removeAttachment = (id: string) => this.parts.workspace.removeAttachment(id)
  readonly restoreAttachments = (references: readonly { id: string }[]) =>
    this.parts.workspace.restoreAttachments(references)

  readonly readModel = (selection?: string) => this.parts.choice.readModel(selection)
  readonly modelStatus = () => this.parts.choice.modelStatus()
  readonly selectModel = (selection: string) => this.parts.modelSwitch.selectModel(selection)
  readonly assertModelSwitchIdle = () => this.parts.modelSwitch.assertModelSwitchIdle()

  readonly openKnownThread = (threadId: string) => this.parts.opener.openKnownThread(threadId)
  readonly reconcileTask = (request: ReconcileRequest) => this.parts.opener.reconcileTask(request)
  /**
   * Loads further back by one step. To have it all, call it until `historyCursor` is null.
   */
  readonly moreHistory = () => this.parts.history.moreHistory()
  readonly jumpHistory = (entryId: string) => this.parts.history.jumpHistory(entryId)
  readonly newThread = () => this.parts.picker.newThread()
  readonly history = () => this.parts.picker.history()
  readonly resume = (threadId: unknown) => this.parts.picker.resume(threadId)

  /**
   * Rejects with `BUSY` while a turn runs. `steer` is the way to add a message to that turn.
   */
  readonly start = (input: TurnInput, hooks?: SendHooks) => this.parts.starter.start(input, hooks)
  readonly steer = (input: TurnInput, hooks?: SendHooks) => this.parts.starter.steer(input, hooks)
  /**
   * With `confirm` true it rejects when the stop can't be established, for example with
   * `TASK_STOP_UNCONFIRMED` while the services are down.
   */
  readonly stop = (confirm?: boolean) => this.parts.stopper.stop(confirm)
  readonly developmentBackgroundBusy = () => this.parts.stopper.developmentBackgroundBusy()

  readonly agentTreeView = () => this.subAgents.view()
  readonly controlAgent = (request: AgentControlRequest) => this.subAgents.control(request)
  /**
   * The guard comes first, so if it rejects, no node is asked for.
   */
  readonly childService = (threadId: string) => this.guard().then(() => this.subAgents.requestNode(threadId))

  readonly inspectImage = (itemId: string) => inspectImage(this.parts.readingHost, itemId)
  readonly sharingState = () => sharingState(this.parts.readingHost)
  readonly searchConversation = (query: string, cursor: string | null) =>
    searchConversation(this.parts.readingHost, query, cursor)
  readonly previewAttachment = (itemId: string, attachmentId: string, options: AttachmentPreviewOptions) =>
    previewAttachment(this.parts.readingHost, itemId, attachmentId, options)

  readonly messageReceipt = (id: string) => this.parts.receipts.messageReceipt(id)
  readonly checkMessageReceipt = (id: string) => this.parts.receipts.checkMessageReceipt(id)
  readonly hasUserMessage = (id: string) => this.parts.receipts.hasUserMessage(id)
  readonly fenceRecovery = () => this.parts.stopper.fenceRecovery()
  /**
   * Being `async`, it gives a promise even without a gateway, and then resolves to undefined with
   * nothing done.
   */
  readonly recoverModelStreams = async (signal: AbortSignal) => this.parts.route.gateway?.reconnect(signal)
  readonly confirmModelCancellation = (requests: GatewayCancelTarget[], signal: AbortSignal) =>
    this.parts.route.confirmModelCancellation(requests, signal)

  async renameThread(name: string): Promise<void> {
    // `connect` hands back the client to use, so no caller has to connect before renaming. The
    // state isn't changed here.
    const client = await this.connect()
    await client.request('thread/name/set', { threadId: this.state.threadId ?? '', name })
  }

  async approve(input: ApprovalInput): Promise<ConversationState> {
    // Awaited before the decision, so a failing guard leaves the approval undecided.
    await this.guard()
    this.context.approvals.decide(input)
    return this.state
  }

  async reconcileHitl(key: string): Promise<void> {
    await this.guard()
    // The persisting function is looked up only when it is called, and it is optional: without one
    // the step resolves at once.
    await reconcileHitl(this.parts.toolHost, key, async () => this.context.dependencies.hitlPersist?.())
  }

  /** Afterwards it is as new. With `confirm`, it fails instead when the stop is in doubt. */
  close(confirm = false): Promise<void> {
    // `reset` is already running when its promise is handed over, which lets the context know of a
    // close under way.
    return this.context.trackClose(this.reset(confirm))
  }

  private async reset(confirm: boolean): Promise<void> {
    const { context } = this
    const { connector, workspace, picker, choice, projection, history } = this.parts
    // Comes before anything is cleared. If a confirmed stop rejects, the reset ends here with the
    // conversation intact, and `close` can be called again.
    await this.stop(confirm)
    // Raised after the stop and before the clearing, so that work which noted the old epoch can
    // tell on waking that it is out of date.
    context.epoch++
    // Before the client is stopped, because the children work on that same client.
    this.subAgents.dispose()
    // The client stays in the context until it has stopped. One that has already dropped out of
    // the context is dealt with by the next line.
    if (context.client) await connector.stopClient(context.client)
    await connector.stopDisconnectedClient()
    context.client = null
    context.owner = ''
    context.userMessages = {}
    context.state = defaultConversationState()
    context.pending.clear()
    choice.selectedModel = undefined
    // Otherwise the next thread would start from the old one's place in the history.
    history.rewind()
    picker.close()
    projection.forgetWaits()
    await workspace.close()
    // Announced last, so that listeners see the emptied conversation and not a half-cleared one.
    context.changed()
  }
}
