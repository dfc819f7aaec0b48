import { type ConversationState, isFinalStatus } from '../../../../common/conversation/index.ts'
import { classifyErrorCode, DesktopError } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { within } from '../../../../lib/waiting/within.ts'
import { recordObservation } from '../../../core/index.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { ConnectionContext } from '../context.ts'
import type { ItemPictures } from '../item-pictures.ts'
import type { ModelRoute } from '../runtime/model-route.ts'
import type { RuntimeConnector } from '../runtime/runtime-connector.ts'
import { outcomeOf } from '../runtime/runtime-observations.ts'
import { longRequestMs } from '../threads/thread-queries.ts'
import { cleanBackgroundTerminals, stopUnconfirmed } from './background-terminals.ts'

interface TurnStopperDependencies {
  context: ConnectionContext
  connector: RuntimeConnector
  route: ModelRoute
  pictures: ItemPictures
}

const interruptLimitMs = 5000
const childCleaningLimitMs = 10_000
const terminalsInDoubtText = '后台终端停止未确认，请稍后重试停止。'

/** Ends a turn with all that it has started, and knows afterwards whether that is certain. */
export class TurnStopper {
  constructor(private readonly dependencies: TurnStopperDependencies) {}

  /** Callers that overlap share one stop. With `confirm`, a doubt that remains is a failure. */
  async stop(confirm = false): Promise<ConversationState> {
    const { context } = this.dependencies
    // Begun after the caller's step, which may be in the middle of publishing the state.
    context.stoppingTask ??= Promise.resolve()
      .then(() => (context.parent ? this.stopChild() : this.stopRoot()))
      .finally(() => {
        context.stoppingTask = undefined
      })
    await context.stoppingTask
    if (confirm && context.stopUnconfirmed) throw stopUnconfirmed('后台终端停止未确认，请核对任务状态后重试。')
    return context.state
  }

  /** Makes sure that nothing of an interrupted execution still runs, before a recovery gives it up or resumes it. */
  async fenceRecovery(): Promise<true> {
    const { context, connector, route } = this.dependencies
    const confirmations = [await this.succeeds(connector.closeTaskBrowser())]
    context.browserCalls.retire()
    confirmations.push(
      await this.succeeds(context.subAgents?.cleanChildren()),
      await this.succeeds(this.cancelBrowserWork()),
    )
    const { client, state } = context
    // Otherwise nobody would hear when the turn ended, and the conversation would just break off.
    if (client && state.threadId && state.turnId) await interruptTurn(client, state.threadId, state.turnId)
    context.epoch++
    const ending = [connector.stopDisconnectedClient(), context.client && connector.stopClient(context.client)]
    confirmations.push(...(await Promise.all(ending.map(work => this.succeeds(work)))))
    // A runtime that lost its model before would end the turn as failed, and set off a stop beside this one.
    confirmations.push(await route.close().catch(() => false))
    context.stopUnconfirmed = confirmations.includes(false)
    if (context.stopUnconfirmed) throw stopUnconfirmed('执行资源的停止仍待确认。')
    return true
  }

  /** Ends what this connection still runs for its turn, and leaves the runtime alone. */
  async cleanAgentResources(cancelsBrowserWork = true): Promise<void> {
    const { context } = this.dependencies
    const { state } = context
    // A sub-agent that had failed or finished by itself still has.
    const endStatus = isFinalStatus(state.status) ? state.status : 'interrupted'
    if (context.parent) context.epoch++
    state.status = 'stopping'
    context.interruptInteractions()
    context.forgetRequests()
    await cleanBackgroundTerminals(context, childCleaningLimitMs)
    if (cancelsBrowserWork) await this.cancelBrowserWork()
    if (state.turnId) context.dependencies.cloudDriveAdapter?.releaseRun(state.turnId)
    state.turnId = null
    state.status = endStatus
    context.changed()
  }

  /** What can't be found out counts as busy. */
  async developmentBackgroundBusy(): Promise<boolean> {
    const { context, connector } = this.dependencies
    const { client } = context
    const { threadId } = context.state
    if (connector.isStarting) return true
    if (!client || !threadId || threadId === context.metadataOnlyThread) return false
    const page = await client
      .request('thread/backgroundTerminals/list', { threadId, limit: 1 }, 2000)
      .catch(() => undefined)
    return context.client !== client || context.state.threadId !== threadId || page?.data?.length !== 0
  }

  private async stopChild(): Promise<void> {
    const { client, state, parentThreadId: rootThreadId } = this.dependencies.context
    if (client && rootThreadId && state.threadId) {
      const target = { rootThreadId, targetThreadId: state.threadId, expectedTurnId: state.turnId }
      const control = { ...target, operation: 'interrupt' as const, clientActionId: newId(), input: [] }
      const { receipt } = await client.request('agent/control', control, longRequestMs)
      if (receipt?.status !== 'stopped')
        throw new DesktopError('AGENT_STOP_UNCONFIRMED', '子任务停止未确认，请刷新状态。')
    }
    await this.cleanAgentResources()
  }

  private async stopRoot(): Promise<void> {
    const { context, connector, route } = this.dependencies
    // It may be unable to remove its files, and the turn must end all the same.
    await this.succeeds(connector.closeTaskBrowser())
    context.interruptInteractions()
    if (context.active || context.pending.size > 0 || context.client || connector.isStarting)
      return this.stopExecution()
    context.stopUnconfirmed = !(await route.close())
    await this.dependencies.pictures.settled()
    await this.cancelBrowserWork()
    if (context.stopUnconfirmed || context.state.error !== terminalsInDoubtText) return
    context.state.error = undefined
    context.changed()
  }

  private async stopExecution(): Promise<void> {
    const { context, connector, route } = this.dependencies
    const { state, client, active: wasActive } = context
    const { threadId, turnId } = state
    if (wasActive) {
      state.status = 'stopping'
      context.changed()
    }
    const confirmations = client && threadId ? await this.stopThread(client, threadId, turnId) : []
    confirmations.push(await route.close())
    context.epoch++
    context.subAgents?.dispose()
    // A start that was under way may have got its runtime since, and the one that ran may have died.
    const ending = context.client ? connector.stopClient(context.client) : connector.stopDisconnectedClient()
    confirmations.push(await this.succeeds(ending))
    if (turnId) context.dependencies.cloudDriveAdapter?.releaseRun(turnId)
    context.metadataOnlyThread = null
    await this.dependencies.pictures.settled()
    confirmations.push(await this.succeeds(this.cancelBrowserWork()))

    context.forgetRequests()
    state.turnId = null
    if (wasActive && state.status !== 'completed' && state.status !== 'failed') state.status = 'interrupted'
    const failure = context.errors.findFailure(threadId, turnId)
    if (failure) {
      state.status = 'failed'
      state.error = failure.message
    }
    context.errors.forgetFailure()
    context.stopUnconfirmed = confirmations.includes(false)
    context.changed()
    // Only now is a runtime that resisted a failure: thrown earlier, it would leave the turn "stopping" for good.
    await ending
  }

  private async stopThread(client: RuntimeClient, threadId: string, turnId: string | null): Promise<boolean[]> {
    const { subAgents, metadataOnlyThread } = this.dependencies.context
    // The turn is interrupted below in any case, and the process ends after that.
    await subAgents?.interrupt(turnId).catch(() => {})
    const areChildrenClean = await this.succeeds(subAgents?.cleanChildren())
    if (threadId === metadataOnlyThread) return [areChildrenClean]
    if (turnId) await interruptTurn(client, threadId, turnId)
    return [areChildrenClean, await this.endTerminals(threadId, turnId)]
  }

  private async endTerminals(threadId: string, turnId: string | null): Promise<boolean> {
    const { context } = this.dependencies
    try {
      await cleanBackgroundTerminals(context)
      return true
    } catch (error) {
      const code = classifyErrorCode(error, 'TASK_STOP_UNCONFIRMED')
      const method = 'thread.backgroundTerminals.cleanup'
      const attributes = { module: 'runtime', stage: 'exit', method, reason_code: code, conversation_id: threadId }
      context.diagnostic({ kind: 'terminal-cleanup', code, threadId })
      recordObservation(
        { event_name: 'runtime.rpc.result', process: 'runtime', ...outcomeOf(code), attributes },
        context.owner,
      )
      const evidence = { message: terminalsInDoubtText, code, module: 'runtime', stage: 'cleanup', turnId }
      if (!context.state.error) context.errors.show(context.state, evidence)
      return false
    }
  }

  private async cancelBrowserWork(): Promise<void> {
    const { state, parentThreadId, dependencies } = this.dependencies.context
    if (!state.threadId) return
    if (!parentThreadId) await dependencies.browserAdapter?.cancelAgent?.(state.threadId)
    else await dependencies.browserAdapter?.cancelAgent?.(parentThreadId, state.threadId, state.turnId ?? undefined)
  }

  private async succeeds(work: unknown): Promise<boolean> {
    try {
      await work
      return true
    } catch (error) {
      this.dependencies.context.diagnostic(error)
      return false
    }
  }
}

/** Gives the runtime the chance to store the turn's end. One that doesn't take it is ended all the same. */
async function interruptTurn(client: RuntimeClient, threadId: string, turnId: string): Promise<void> {
  const ended = deferred<void>()
  const subscriptions = [
    client.events.on('disconnected', () => ended.resolve()),
    client.events.on('notification', ({ method, params }) => {
      if (method === 'turn/completed' && params.threadId === threadId && params.turn?.id === turnId) ended.resolve()
    }),
  ]
  await client.request('turn/interrupt', { threadId, turnId }, interruptLimitMs).catch(() => ended.resolve())
  await within(interruptLimitMs, ended.promise)
  for (const unsubscribe of subscriptions) unsubscribe()
}
