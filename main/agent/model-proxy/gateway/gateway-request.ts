import type { IncomingHttpHeaders } from 'node:http'
import type { GatewayCancelTarget } from '../../../../common/conversation/index.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { SingleFlight } from '../../../../lib/pure/waiting/single-flight.ts'
import { discardBody, readResponseBody } from '../http-bodies.ts'
import { cancelGatewayRequest } from './cancel-gateway-request.ts'
import {
  callGateway,
  type GatewayAccess,
  idempotencyKeyOf,
  isRequestId,
  judgeRefusal,
  receiptLimitBytes,
  streamHeadersOf,
} from './gateway-protocol.ts'
import { ModelRequestRejected, ModelStreamError, permanentError } from './model-stream-error.ts'

const cancelLimitMs = 5000

interface GatewayRequestDependencies {
  /** Its key may be replaced at any time. */
  gateway: GatewayAccess
  clock: Clock
  /** As the runtime sent them. */
  headers: IncomingHttpHeaders
  body: Buffer
}

/** One model request as the gateway knows it: sent, read again after a break, or cancelled, but never run twice. */
export class GatewayRequest {
  requestId: string | undefined
  /** The number of the last event that the runtime got. */
  sequence = 0
  /** Whether the gateway grants resumable streams. Unknown until it has opened one. */
  negotiated: boolean | undefined
  /** Known to be finished, rejected or cancelled. */
  settled = false
  /** The runtime gets its status with the first open stream. After that a refusal can't be passed on. */
  private wasOpened = false
  private readonly idempotencyKey: string
  private readonly headers: Record<string, string>
  private readonly cancelling = new SingleFlight<boolean>()

  constructor(private readonly dependencies: GatewayRequestDependencies) {
    this.idempotencyKey = idempotencyKeyOf(dependencies.headers, dependencies.body)
    this.headers = streamHeadersOf(dependencies.headers, this.idempotencyKey)
  }

  get cancelTarget(): GatewayCancelTarget {
    const { requestId: id, idempotencyKey, sequence } = this
    return id ? { id, sequence } : { idempotencyKey, sequence }
  }

  isNamedBy({ id, idempotencyKey }: GatewayCancelTarget): boolean {
    return Boolean(id && id === this.requestId) || idempotencyKey === this.idempotencyKey
  }

  /** Returns the answer whose body holds the events after `sequence`. */
  async open(signal: AbortSignal): Promise<Response> {
    if (this.negotiated === false) throw permanentError('当前服务不支持输出续读，消息已保留。')
    const answer = await (this.requestId ? this.readEvents(this.requestId, signal) : this.post(signal))
    if (!answer.ok) throw await this.failureOf(answer)
    try {
      this.takeReceipt(answer.headers)
      return answer
    } catch (error) {
      await discardBody(answer)
      throw error
    }
  }

  /** Whether the request is known to have stopped. */
  async cancel(): Promise<boolean> {
    if (this.settled) return true
    return this.cancelling.run(async () => {
      const target = this.cancelTarget
      if (await cancelGatewayRequest(this.dependencies.gateway, target, AbortSignal.timeout(cancelLimitMs))) {
        this.settled = true
      }
      this.requestId ??= target.id
      return this.settled
    })
  }

  private async post(signal: AbortSignal): Promise<Response> {
    const { gateway, body } = this.dependencies
    const answer = await callGateway(gateway, '/responses', { method: 'POST', headers: this.headers, body, signal })
    if (answer.status !== 409) return answer
    const receipt = await readResponseBody(answer, receiptLimitBytes, permanentError('模型回执超过限制'))
    const conflict: unknown = JSON.parse(receipt.toString())
    const { code, request_id } = fieldsOf(fieldsOf(conflict).detail)
    if (code === 'MODEL_REQUEST_ALREADY_ACCEPTED' && isRequestId(request_id)) {
      this.requestId = request_id
      return this.readEvents(request_id, signal)
    }
    if (this.wasOpened) throw permanentError('模型请求状态冲突，已停止自动重发。')
    throw new ModelRequestRejected(Response.json(conflict, { status: 409 }))
  }

  private readEvents(id: string, signal: AbortSignal): Promise<Response> {
    const path = `/requests/${encodeURIComponent(id)}/events?after=${this.sequence}`
    return callGateway(this.dependencies.gateway, path, { method: 'GET', headers: this.headers, signal })
  }

  private async failureOf(refusal: Response): Promise<Error> {
    const judgement = judgeRefusal(refusal, this.dependencies.clock.now())
    if (judgement.permanent && !this.wasOpened) return new ModelRequestRejected(refusal)
    await discardBody(refusal)
    return new ModelStreamError('模型连接暂不可用', judgement)
  }

  private takeReceipt(headers: Headers): void {
    this.negotiated = headers.get('x-vrd-stream-recovery') === 'v1'
    const id = headers.get('x-virelo-request-id')
    if (this.requestId && id !== this.requestId) throw permanentError('续读的模型请求身份不一致，已保留原消息。')
    if (isRequestId(id)) this.requestId = id
    if (this.negotiated && !this.requestId) throw permanentError('模型请求回执缺失，已停止自动恢复。')
    this.wasOpened = true
  }
}
