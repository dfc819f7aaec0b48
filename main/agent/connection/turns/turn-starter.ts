/*
 * Sends user messages to the runtime, either opening a turn or joining the running one. A start
 * first makes its checks and connects, leaving the conversation's state alone, then marks it as
 * starting, readies a thread and sends the message; a steer checks the running turn and sends at
 * once. Both run under the context's exclusive lock and share one dispatch step. Stops and runtime
 * notifications can change the same state during the awaits, so fences and the status are checked
 * again before results are written. A start that fails without being stopped is shown as failed.
 */
import type { ConversationState, TurnInput } from '../../../../common/conversation/index.ts'
import { classifyErrorCode, DesktopError, invalidInput, toDesktopError } from '../../../../common/errors/index.ts'
import type { Fence } from '../../../../common/fence.ts'
import type { InputPart, RequestParams, RequestResult } from '../../../../common/runtime/index.ts'
import { isAgentEffort } from '../../../../common/settings/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { approvalPolicyFor, cloudPermissionPolicy } from '../../launch/permissions.ts'
import { isInternalControl } from '../../messages/internal-control.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import { RuntimeTransportError, wasNotSubmitted } from '../../runtime-errors.ts'
import type { ConnectionContext } from '../context.ts'
import { type ModelChoice, modelConfigRequired } from '../runtime/model-choice.ts'
import type { ModelSwitch } from '../runtime/model-switch.ts'
import type { RuntimeConnector } from '../runtime/runtime-connector.ts'
import { agentCapabilities, longRequestMs } from '../threads/thread-queries.ts'
import type { ThreadSetup } from '../threads/thread-setup.ts'
import { type WorkspaceAccess, workspaceRequired } from '../workspace-access.ts'
import { readyThread } from './ready-thread.ts'
import { checkModelFits, inputPartsOf } from './turn-input.ts'

export type CloudPermission = 'read_only' | 'workspace' | 'workspace_auto'

/** For the one who must have stored a message's progress before the runtime can have it. */
export interface SendHooks {
  onThreadStarted?(threadId: string): Promise<void>
  /** Comes last before the message leaves, and keeps it back by failing. */
  onMessageDispatch?(clientUserMessageId: string): Promise<void>
}

interface TurnStarterDependencies {
  context: ConnectionContext
  workspace: WorkspaceAccess
  choice: ModelChoice
  modelSwitch: ModelSwitch
  connector: RuntimeConnector
  setup: ThreadSetup
}

interface PreparedTurn {
  client: RuntimeClient
  scope: Fence
  message: { input: InputPart[]; effort: string | undefined; clientUserMessageId: string | undefined }
}

const cancelled = () => new DesktopError('CANCELLED', '任务已取消。')

/** Sends the user's messages: the first of a turn, and those that join the turn that runs. */
export class TurnStarter {
  /** Of a message that came by remote control. It takes the place of the local permission. */
  cloudPermission: CloudPermission | undefined

  constructor(private readonly dependencies: TurnStarterDependencies) {}

  start(input: TurnInput, hooks: SendHooks = {}): Promise<ConversationState> {
    const { context, workspace } = this.dependencies
    return context.exclusive(async () => {
      // Kept outside the try block: a refusal here must not mark the conversation as failed.
      const turn = await this.prepare(input)
      // Names this start in its execution events. It falls back to a new id, while the message
      // itself is sent without one.
      const requestId = input.clientUserMessageId ?? newId()
      context.executionRequestId = requestId
      context.errors.forgetFailure()
      context.events.emit('execution-status', { kind: 'started', requestId })
      // Cleared before the first request, so that showFailedStart can tell by it whether the
      // runtime ever named a turn.
      context.state.turnId = null
      context.state.status = 'starting'
      context.state.error = undefined
      context.changed()
      try {
        await this.begin(turn, hooks)
      } catch (error) {
        // A stop ends the runtime under the start's requests. That is a cancelled start, not a broken runtime.
        const wasStopped = !turn.scope.holds || context.stoppingTask !== undefined
        // A stop reports its own outcome, so the state is left to it.
        if (!wasStopped) this.showFailedStart(error)
        else if (error instanceof RuntimeTransportError && wasNotSubmitted(error)) throw cancelled()
        throw error
      }
      // Reached only on success, so after a failed start the attachments have not been forgotten
      // and the message can be sent again.
      workspace.forgetSentAttachments()
      return context.state
    })
  }

  steer(input: TurnInput, hooks: SendHooks = {}): Promise<ConversationState> {
    const { context, choice, connector, workspace } = this.dependencies
    return context.exclusive(async () => {
      // A message that names no model passes, and runs with the model of the turn.
      if (input.model && input.model !== choice.selectedModel) {
        throw new DesktopError('MODEL_SWITCH_BUSY', '引导消息必须沿用当前任务的模型。')
      }
      await context.guard()
      // Read after the guard, since the turn may have ended while it was awaited.
      const { status, threadId, turnId, approvals } = context.state
      if (status !== 'running' || !threadId || !turnId || approvals.length > 0 || context.waitingHitl) {
        throw new DesktopError('STEER_UNAVAILABLE', '当前正在启动、停止或等待答复，请保留到下一轮发送。')
      }
      const parts = inputPartsOf(input, 'steer', ids => workspace.resolveAttachments(ids))
      // Ties the message to the turn seen above, even if another begins before the request
      // arrives.
      const params = { threadId, expectedTurnId: turnId, clientUserMessageId: input.clientUserMessageId, input: parts }
      await this.dispatchUserMessage(await connector.connect(), 'turn/steer', params, hooks)
      return context.state
    })
  }

  /** All that can refuse a message without a trace in the conversation. */
  private async prepare(input: TurnInput): Promise<PreparedTurn> {
    const { context, workspace, choice, modelSwitch, connector } = this.dependencies
    // The conversation of a sub-agent takes no messages directly; they go through its parent.
    if (context.parent) throw new DesktopError('AGENT_PARENT_CONTROL_REQUIRED', '请通过主对话补充要求或继续任务。')
    await context.guard()
    if (context.active) throw new DesktopError('BUSY', '任务正在执行。')
    // A failed turn's runtime is still being stopped for a moment.
    await context.afterStop()
    if (!context.state.workspace) throw workspaceRequired()
    if (input.effort !== undefined && !isAgentEffort(input.effort)) throw invalidInput('无效推理强度。')
    const parts = inputPartsOf(input, 'start', ids => workspace.resolveAttachments(ids))
    // Taken before the slow steps that follow, so that a change of connection during them can be
    // noticed.
    const scope = context.scope()
    await context.dependencies.checkTurnFolder?.(context.state.workspace.path)
    const settings = await choice.readModel(input.model)
    if (!settings) throw modelConfigRequired()
    // Comes before connecting, so an unsuitable model or effort does not cost a runtime start.
    const effort = checkModelFits(settings, input.effort, parts)
    const binding = await modelSwitch.bindModel({ settings, scope })
    const client = await connector.connect(binding)
    // Binding the model hands back the scope that counts from here on. It is checked once the
    // runtime is there, as connecting may take long.
    binding.scope.check()
    // A stop that found no turn yet would leave one that begins now as "starting" for good.
    if (context.stoppingTask) throw cancelled()
    return {
      client,
      scope: binding.scope,
      message: { input: parts, effort, clientUserMessageId: input.clientUserMessageId },
    }
  }

  private async begin({ client, scope, message }: PreparedTurn, hooks: SendHooks): Promise<void> {
    const { context, setup } = this.dependencies
    const { state } = context
    // Both parts are needed: a stop or an early notification can change the status while the scope
    // still holds.
    const isStillStarting = () => scope.holds && state.status === 'starting'
    const check = () => {
      if (!isStillStarting()) throw cancelled()
    }
    // A cloud permission, if set, decides the policy for both the thread and the turn.
    const permissions = this.cloudPermission
      ? cloudPermissionPolicy(this.cloudPermission)
      : approvalPolicyFor(context.permission)
    // Asked before the thread is readied, so a failure here leaves no new thread behind.
    if (context.isMultiAgent) await agentCapabilities(client)
    const threadId = await readyThread({ context, setup, client, permissions: permissions.thread, check })

    state.browserToolsNotice = setup.missingToolsNotice()
    // Set before the hook and the message, so the conversation can be found again even if sending
    // fails.
    state.threadId = threadId
    context.metadataOnlyThread = null
    await hooks.onThreadStarted?.(threadId)
    await context.subAgents?.setUp()
    state.effectivePermission = context.permission
    // The hook and the sub-agent setup were awaited, so a stop may have come in between.
    check()

    const params = { threadId, model: context.runningModel.id, ...permissions.turn, ...message }
    const { turn } = await this.dispatchUserMessage(client, 'turn/start', params, hooks)
    // The turn's own notifications may have come first.
    if (!isStillStarting()) return
    state.turnId = turn.id
    state.status = 'running'
    context.events.emit('execution-status', { kind: 'started', turnId: turn.id, requestId: context.executionRequestId })
    context.changed()
  }

  private showFailedStart(error: unknown): void {
    const { context } = this.dependencies
    const { state, executionRequestId: requestId } = context
    // An interrupted conversation already has its outcome, and a failure must not cover it.
    if (state.status === 'interrupted') return
    state.status = 'failed'
    // If a notification has already brought a turn id, the start did reach a turn and is not told
    // as failed to start.
    if (!state.turnId) context.events.emit('execution-status', { kind: 'start-failed', requestId, endedAt: Date.now() })
    const code = classifyErrorCode(error, 'TURN_START_FAILED')
    const { message } = toDesktopError(error)
    context.errors.show(state, { message, code, module: 'agent', stage: 'initialize', turnId: state.turnId })
    context.changed()
  }

  private async dispatchUserMessage<Method extends 'turn/start' | 'turn/steer'>(
    client: RuntimeClient,
    method: Method,
    params: RequestParams<Method>,
    hooks: SendHooks,
  ): Promise<RequestResult<Method>> {
    const { context } = this.dependencies
    const scope = context.scope()
    // The scope alone is not enough: the client must also still be the one that the caller was
    // given.
    const isCurrent = () => scope.holds && context.client === client
    const id = params.clientUserMessageId
    // Awaited before the request is made, so a failed save throws here and nothing is sent. A
    // message without an id skips the hook.
    if (id) await hooks.onMessageDispatch?.(id)
    // A stop moves the epoch only near its end, and would not interrupt a turn that began after it.
    if (!isCurrent() || context.stoppingTask) throw new DesktopError('CANCELLED', '消息尚未发送，连接或会话已变化。')
    // Nothing is awaited between the check above and this call, so no stop can slip in.
    const sending = client.request(method, params, longRequestMs)
    // Tool calls only wait for it. Its failure is this caller's.
    context.userMessageDispatch = sending.catch(() => {})
    const result = await sending
    const record = context.userMessages[id ?? '']
    // Told only for a message with an id and a record that is no internal control, and not if the
    // connection changed during the wait.
    if (id && record && !isInternalControl(record) && isCurrent()) {
      context.events.emit('user-message-accepted', id, record.text)
    }
    return result
  }
}
