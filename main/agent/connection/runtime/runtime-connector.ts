/*
 * Starts a runtime for the connection on first demand and shares it with later callers. A start
 * readies the home folder, the lease, the launch config, the task browser and the model route,
 * then checks the account again, and only then creates the client. What is under way is kept
 * partly in the connector (the pending start, the lease, the client being stopped or lost) and
 * partly in the shared context (client, browser, running model), so an ending has to clear both.
 * Fences are checked after long waits, because the account or the connection may have changed
 * meanwhile.
 */
import { mkdir, realpath } from 'node:fs/promises'
import { DesktopError, standardError } from '../../../../common/errors/index.ts'
import type { Fence } from '../../../../common/fence.ts'
import { buildRuntimeLaunchConfig } from '../../launch/launch-config.ts'
import type { ModelSettings } from '../../launch/model-settings.ts'
import { joinLaunchConfigs } from '../../launch/override-lines.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { RuntimeLaunch } from '../../runtime-process.ts'
import { browserToolDefinitions } from '../../tools/browser/browser-tool-schemas.ts'
import type { ConnectionContext } from '../context.ts'
import type { ScienceLease } from '../dependencies.ts'
import { type ModelChoice, modelConfigRequired } from './model-choice.ts'
import type { ModelRoute } from './model-route.ts'
import { runningModelOf } from './running-model.ts'
import { observeRuntime, reportLostRuntime } from './runtime-observations.ts'
import type { RuntimeRouter } from './runtime-router.ts'

export interface ModelBinding {
  settings: ModelSettings
  scope: Fence
}

interface RuntimeConnectorDependencies {
  context: ConnectionContext
  choice: ModelChoice
  route: ModelRoute
  router: RuntimeRouter
}

/** The task browser's server takes the place of the older browser tools, but for these. */
export const lastingBrowserTools = ['workspace_show', 'research_directory']

/** Gives the connection its runtime, one at a time, and takes it away again. */
export class RuntimeConnector {
  /**
   * Stored as soon as it is acquired, so that a start that fails later can still give it back
   * through `releaseLease`.
   */
  scienceLease: ScienceLease | undefined
  private starting: Promise<RuntimeClient> | undefined
  /** One that dropped by itself, kept so that a recovery can make sure of its end. */
  private disconnectedClient: RuntimeClient | undefined
  /**
   * Set only while `stopClient` waits, so that `takeLoss` can tell a wanted end from a drop.
   */
  private stoppingClient: RuntimeClient | undefined

  constructor(private readonly dependencies: RuntimeConnectorDependencies) {}

  get isStarting(): boolean {
    return this.starting !== undefined
  }

  async connect(binding?: ModelBinding): Promise<RuntimeClient> {
    const { context } = this.dependencies
    // What was begun for one account must not start a runtime for the next.
    const fence = context.untilClosed()
    await context.guard()
    await context.afterStop()
    fence.check()
    binding?.scope.check()
    // Only a new turn needs a new browser. A steer or a read must not end what is running in the old runtime.
    if (binding && context.client && context.playwright?.valid() === false) {
      await this.stopClient(context.client)
      await this.closeTaskBrowser()
    }
    // `launch` puts the client into the context before it has started, so it counts as ready only
    // when no start is pending. Callers that come during a start share its promise, and the
    // settings of the call that began it apply.
    if (context.client && !this.starting) return context.client
    // Cleared after a failure too, so that the next call can try again instead of getting the old
    // rejection.
    this.starting ??= this.start(binding?.settings).finally(() => {
      this.starting = undefined
    })
    return this.starting
  }

  /** Its end is no failure then. */
  async stopClient(client: RuntimeClient): Promise<void> {
    const { context } = this.dependencies
    this.stoppingClient = client
    try {
      await client.stop()
    } finally {
      this.stoppingClient = undefined
      // The disconnect of an expected stop leaves `context.client` in place, so it is cleared
      // here, and only if it is still this client.
      if (context.client === client) context.client = null
      this.releaseLease()
    }
  }

  async stopDisconnectedClient(): Promise<void> {
    // Forgotten only once the stop has succeeded. If it throws, the client stays here for another
    // attempt.
    await this.disconnectedClient?.stop()
    this.disconnectedClient = undefined
  }

  async closeTaskBrowser(): Promise<void> {
    const { context } = this.dependencies
    const { playwright } = context
    // Detached before the wait, so that nobody picks up a browser that is being closed.
    context.playwright = undefined
    context.approvals.taskBrowser.clear()
    await playwright?.close()
  }

  private async start(boundSettings?: ModelSettings): Promise<RuntimeClient> {
    const { context, choice, route } = this.dependencies
    const { owner } = context
    const fence = context.scope()
    try {
      const settings = boundSettings ?? (await choice.readModel())
      if (!settings) throw modelConfigRequired()
      const launch = await this.prepare(settings, fence)
      const accountKey = await context.authorize()
      fence.check()
      // The account can change during the long preparation, so the key must still be the owner's
      // before a client is created.
      if (accountKey !== owner) throw standardError('SESSION_CHANGED')
      return await this.launch(launch, settings, fence)
    } catch (error) {
      // A proxy that went on listening would hold the account's token for nobody.
      this.releaseLease()
      // Settled together, because a cleanup that fails must not replace the error that ended the
      // start.
      await Promise.allSettled([route.close(), this.closeTaskBrowser()])
      throw error
    }
  }

  private async prepare(settings: ModelSettings, fence: Fence): Promise<RuntimeLaunch> {
    const { context, choice, route } = this.dependencies
    const {
      binary,
      userData,
      serviceOrigin,
      executionPolicy: policy,
      prepareMemory,
      scienceAcquire,
    } = context.dependencies
    const { home } = context
    await fence.after(mkdir(home, { recursive: true, mode: 0o700 }))
    if (settings.memories && policy) await prepareMemory?.()
    // With no folder selected this is the resolved home. A selected folder that cannot be
    // resolved, say a deleted one, falls back to `home` as well.
    const cwd = await fence.after(realpath(context.state.workspace?.path ?? home).catch(() => home))

    context.runningModel = runningModelOf(settings)
    choice.choose(settings)
    this.scienceLease = await scienceAcquire?.()
    const { env } = this.scienceLease ?? {}
    const base = await fence.after(buildRuntimeLaunchConfig({ userData, serviceOrigin, home, settings, policy, env }))
    const browser = await this.openTaskBrowser(cwd, fence)
    const config = joinLaunchConfigs(base, browser, await route.open(settings))
    // Without a task browser `retiredTools` is undefined, so no older browser tool is named as
    // retired.
    return { binary, home, cwd, ...config, retiredTools: context.playwright && retiredBrowserTools() }
  }

  private async openTaskBrowser(workspace: string, fence: Fence): Promise<{ config?: string[] }> {
    const { context } = this.dependencies
    const { owner, home } = context
    // Both callbacks read their value when called: the thread may get its id only after the
    // browser has opened, and the fence may fall later.
    const request = { owner, home, workspace, taskId: () => context.state.threadId, valid: () => fence.holds }
    context.playwright = await context.dependencies.playwrightFactory?.(request)
    return { config: context.playwright && [context.playwright.config] }
  }

  private async launch(launch: RuntimeLaunch, settings: ModelSettings, fence: Fence): Promise<RuntimeClient> {
    const { context, router } = this.dependencies
    const client = context.dependencies.createClient(launch)
    observeRuntime(context, client)
    router.listenTo(client, settings)
    client.events.on('disconnected', () => context.client === client && this.takeLoss(client))
    context.client = client
    try {
      // An error that comes after the fence has fallen is swallowed here, so that the caller gets
      // CANCELLED and not a side effect of the cancelling.
      await client.start().catch(error => {
        if (fence.holds) throw error
      })
      if (!fence.holds) throw new DesktopError('CANCELLED', '操作已取消。')
      return client
    } catch (error) {
      // Cleared before the stop, so that the disconnect listener above no longer matches and a
      // failed start is not taken for a lost runtime.
      if (context.client === client) context.client = null
      await client.stop()
      throw error
    }
  }

  private takeLoss(client: RuntimeClient): void {
    const { context } = this.dependencies
    const { state } = context
    const wasExpected = client === this.stoppingClient
    this.closeTaskBrowser().catch(error => context.diagnostic(error))
    context.interruptInteractions()
    context.subAgents?.dispose()
    context.forgetRequests()
    if (!wasExpected) {
      this.disconnectedClient = client
      context.client = null
    }
    this.releaseLease()
    state.modelReady = false
    state.contextUsage &&= { ...state.contextUsage, stale: true }
    // Only an unwanted drop during active work is reported. An idle runtime, an expected stop or a
    // task that is being stopped ends without a failure.
    if (context.active && !wasExpected && !context.stoppingTask) reportLostRuntime(context)
    context.changed()
  }

  private releaseLease(): void {
    // One ending can come here twice, from `takeLoss` and then from `stopClient`. The second call
    // finds nothing to release.
    this.scienceLease?.release()
    this.scienceLease = undefined
  }
}

function retiredBrowserTools(): string[] {
  // A retired tool is listed under its plain and its prefixed name: `x` gives `x` and `vrd.x`,
  // while `workspace_show` gives nothing.
  return browserToolDefinitions.flatMap(({ name }) => (lastingBrowserTools.includes(name) ? [] : [name, `vrd.${name}`]))
}
