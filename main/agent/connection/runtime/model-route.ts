import type { GatewayCancelTarget } from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { systemClock } from '../../../../lib/pure/clock.ts'
import { withDeadline } from '../../../../lib/waiting/with-deadline.ts'
import { directProxyLaunchConfig, gatewayProxyLaunchConfig } from '../../launch/model-provider.ts'
import type { ModelSettings } from '../../launch/model-settings.ts'
import type { RuntimeLaunchConfig } from '../../launch/override-lines.ts'
import { DirectModelProxy } from '../../model-proxy/direct/direct-model-proxy.ts'
import { cancelGatewayRequest } from '../../model-proxy/gateway/cancel-gateway-request.ts'
import { ModelGatewayProxy } from '../../model-proxy/gateway/model-gateway-proxy.ts'
import type { ConnectionContext } from '../context.ts'
import type { ModelChoice } from './model-choice.ts'

const cancelLimitMs = 5000

/** The proxy through which the current runtime reaches its model. */
export class ModelRoute {
  /** Outlives its runtime until it knows that its requests have stopped, since those cost money. */
  gateway: ModelGatewayProxy | undefined
  private direct: DirectModelProxy | undefined

  constructor(
    private readonly context: ConnectionContext,
    private readonly choice: ModelChoice,
  ) {}

  /** Returns what leads the runtime to the proxy. */
  async open(settings: ModelSettings): Promise<Partial<RuntimeLaunchConfig>> {
    const isClosed = await this.close(settings)
    // The doubt of an earlier stop would outlive the next turn, and nobody stops one that has ended by itself.
    if (isClosed) this.context.stopUnconfirmed = false
    if (settings.transport === 'direct') return this.openDirect(settings)
    if (!this.context.runningModel.serverRouted) return {}
    if (!isClosed) {
      throw new DesktopError('MODEL_STOP_UNCONFIRMED', '暂时无法确认上次请求已停止，消息已保留，请恢复连接后重试。')
    }
    return this.openGateway(settings)
  }

  /** Returns whether every request is known to have stopped. */
  async close(settings?: ModelSettings): Promise<boolean> {
    const { direct, gateway } = this
    this.direct = undefined
    await direct?.close()
    const isConfirmed = (await gateway?.close(settings)) ?? true
    if (isConfirmed && this.gateway === gateway) this.gateway = undefined
    return isConfirmed
  }

  /** For requests that a recovery has on record, which may stem from an earlier run of the application. */
  async confirmModelCancellation(requests: GatewayCancelTarget[], signal: AbortSignal): Promise<boolean> {
    const { context } = this
    const fence = context.scope()
    const settings = await this.choice.readModel(context.state.model)
    if (!settings) return false
    for (const request of requests) {
      if (signal.aborted) return false
      const cancel = (limit: AbortSignal) => cancelGatewayRequest(this.accessFor(settings), request, limit)
      const isStopped = await withDeadline({ timeoutMs: cancelLimitMs, signals: [signal] }, cancel)
      if (!isStopped || signal.aborted) return false
      fence.check()
      this.gateway?.acknowledgeCancellation([request])
    }
    context.stopUnconfirmed = false
    return true
  }

  private async openDirect({ url, apiKey, protocol }: ModelSettings): Promise<RuntimeLaunchConfig> {
    const proxy = new DirectModelProxy({ endpoint: url, apiKey, protocol, request: this.context.dependencies.request })
    this.direct = proxy
    return directProxyLaunchConfig(await proxy.listen(), proxy.token)
  }

  private async openGateway(settings: ModelSettings): Promise<RuntimeLaunchConfig> {
    const { context } = this
    const fence = context.scope()
    this.gateway = new ModelGatewayProxy({
      ...this.accessFor(settings),
      clock: systemClock,
      failed: () => {
        if (fence.holds) context.askForRecovery()
      },
      onActivity: activity => {
        if (!fence.holds) return
        context.state.modelActivity = activity
        context.changed()
      },
    })
    return gatewayProxyLaunchConfig(await this.gateway.listen())
  }

  private accessFor({ url, apiKey }: ModelSettings) {
    return { upstream: url.replace(/\/$/, ''), key: apiKey, request: this.context.dependencies.request }
  }
}
