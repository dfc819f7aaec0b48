/*
 * Changes the model of a conversation, stopping the present runtime if it does not fit the new
 * settings. An explicit selection reads the settings first and then binds them; binding compares
 * them with the earlier choice and the running model, makes room if needed, and only then records
 * the choice. A scope runs through these steps, so a change of the connection in between is
 * noticed.
 */
import { type ConversationState, isRecovering } from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import type { Fence } from '../../../../common/fence.ts'
import type { ModelSettings } from '../../launch/model-settings.ts'
import type { ConnectionContext } from '../context.ts'
import type { TurnStopper } from '../turns/turn-stopper.ts'
import { type ModelChoice, modelUnavailable, selectionOf } from './model-choice.ts'
import type { ModelRoute } from './model-route.ts'
import { runningModelOf } from './running-model.ts'
import type { ModelBinding, RuntimeConnector } from './runtime-connector.ts'

interface ModelSwitchDependencies {
  context: ConnectionContext
  choice: ModelChoice
  route: ModelRoute
  connector: RuntimeConnector
  stopper: TurnStopper
}

const switchBusy = (message: string) => new DesktopError('MODEL_SWITCH_BUSY', message)

/** Another model needs another runtime, so the model changes only while nothing of the conversation runs. */
export class ModelSwitch {
  constructor(private readonly dependencies: ModelSwitchDependencies) {}

  selectModel(selection: string): Promise<ConversationState> {
    const { context, choice } = this.dependencies
    return context.exclusive(async () => {
      await context.guard()
      await this.assertModelSwitchIdle()
      const scope = context.scope()
      const settings = await choice.readModel(selection)
      if (!settings) throw modelUnavailable()
      // Asked again because work may have begun while the settings were read.
      await this.assertModelSwitchIdle()
      await this.bindModel({ settings, scope })
      return context.state
    })
  }

  /** The scope that it returns is a new one when the runtime had to be stopped. */
  async bindModel({ settings, scope }: ModelBinding): Promise<ModelBinding> {
    const { context, choice, route } = this.dependencies
    scope.check()
    // Must come before choose, which overwrites the selectedModel that needsSwitch compares with.
    const scopeAfter = this.needsSwitch(settings) ? await this.makeRoom(scope) : scope
    choice.choose(settings)
    // A new sign-in changes the token and nothing else.
    route.gateway?.refreshKey(settings)
    context.changed()
    return { settings, scope: scopeAfter }
  }

  async assertModelSwitchIdle(): Promise<void> {
    const { context, stopper } = this.dependencies
    if (this.isBusy) throw switchBusy('请等待当前任务、子任务及待确认事项处理完后再切换模型。')
    // Each awaited question leaves time for new work, so isBusy is read again after the first and
    // once more at the end. Keep a synchronous check last.
    if ((await context.subAgents?.isTreeBusy()) || this.isBusy || (await stopper.developmentBackgroundBusy())) {
      throw switchBusy('请等待当前任务、子任务及后台操作结束后再切换模型。')
    }
    if (await context.subAgents?.hasBusyChild()) throw switchBusy('请等待子任务结束后再切换模型。')
    if (this.isBusy) throw switchBusy('任务状态已变化，请稍后重试。')
  }

  private needsSwitch(settings: ModelSettings): boolean {
    const { context, choice } = this.dependencies
    // Another selection counts as a switch even without a client; makeRoom then checks for
    // idleness but has nothing to stop.
    if (choice.selectedModel && choice.selectedModel !== selectionOf(settings)) return true
    const { id, capabilityKey } = runningModelOf(settings)
    const running = context.runningModel
    // The same selection can still need another runtime. A changed webSearch alters the capability
    // key; a new apiKey does not, and bindModel hands that to the gateway instead.
    return context.client !== null && (running.id !== id || running.capabilityKey !== capabilityKey)
  }

  private async makeRoom(scope: Fence): Promise<Fence> {
    const { context, stopper } = this.dependencies
    await this.assertModelSwitchIdle()
    scope.check()
    if (!context.client) return scope
    // Noted before the stop for comparison after it: from epoch 7, an 8 is the stop's own doing,
    // while a 9 or another owner puts the old scope to its check.
    const { owner, epoch } = context
    await stopper.stop(true)
    await context.guard()
    // The stop moves the epoch by one. Any more was somebody else's doing.
    if (context.owner !== owner || context.epoch !== epoch + 1) scope.check()
    // The stop has moved the epoch, so the caller goes on with a scope taken after it.
    return context.scope()
  }

  private get isBusy(): boolean {
    const { context, connector } = this.dependencies
    const { state, parent, active, stoppingTask, stopUnconfirmed, pending } = context
    // A stop without confirmation keeps the conversation busy, since its requests may still be
    // running.
    const isChanging = connector.isStarting || stoppingTask !== undefined || stopUnconfirmed
    const waitsForUser = pending.size > 0 || state.approvals.length > 0
    // A context with a parent always counts as busy, so a switch that starts from a sub-agent's
    // context is refused.
    return parent !== undefined || isRecovering(state.recovery) || active || isChanging || waitsForUser
  }
}
