import * as v from 'valibot'
import { lenient } from '../../lib/pure/lenient.ts'
import { isRecord } from '../../lib/pure/records.ts'
import { isServiceRequestId } from './request-id.ts'

export const gatewayFailureCodes = [
  'IMAGE_PREPARATION_FAILED',
  'IMAGE_UPLOAD_BUSY',
  'IMAGE_FILE_NOT_FOUND',
  'IMAGE_STORAGE_UNAVAILABLE',
  'IMAGE_PROVIDER_UPLOAD_FAILED',
  'IMAGE_PROVIDER_RECEIPT_INVALID',
  'IMAGE_UPLOAD_LEASE_LOST',
  'CAPTURE_SPOOL_FAILED',
  'MODEL_STREAM_FAILED',
  'MODEL_UPSTREAM_RATE_LIMITED',
  'MODEL_UPSTREAM_REJECTED',
  'MODEL_FAILED',
] as const

const requestIdSchema = v.custom<string>(isServiceRequestId)

const failureSchema = v.object({
  code: v.picklist(gatewayFailureCodes),
  requestId: requestIdSchema,
  httpRequestId: lenient(requestIdSchema),
  reasonCode: lenient(v.pipe(v.string(), v.regex(/^[A-Z0-9_]{1,80}$/))),
  stage: lenient(v.picklist(['image_prepare', 'capture', 'provider'])),
  retryAction: v.fallback(v.picklist(['new_turn', 'query_original', 'unknown']), 'unknown'),
  chargeState: v.fallback(v.picklist(['not_charged', 'charged', 'pending', 'unknown']), 'unknown'),
})

/** Why the model gateway gave a request up, how to go on, and whether the user has paid for it. */
export type GatewayFailure = v.InferOutput<typeof failureSchema>

/** From the `divurErrorInfo` of a turn's error. */
export function parseGatewayFailure(info: unknown): GatewayFailure | undefined {
  const parsed = v.safeParse(failureSchema, isRecord(info) ? info.gatewayRequestFailed : undefined)
  return parsed.success ? parsed.output : undefined
}

/** From the last event of a model stream. It counts only when it names the request that the stream answers. */
export function gatewayFailureFromEvent(event: unknown, requestId: string | undefined): GatewayFailure | undefined {
  const error = isRecord(event) ? gatewayErrorOf(event) : undefined
  if (error?.contract_version !== 2 || error.request_id !== requestId) return undefined
  return parseGatewayFailure({
    gatewayRequestFailed: {
      code: error.code,
      requestId,
      httpRequestId: error.http_request_id,
      reasonCode: error.reason_code,
      stage: error.stage,
      retryAction: error.retry_action,
      chargeState: error.charge_state,
    },
  })
}

function gatewayErrorOf(event: Record<string, unknown>): Record<string, unknown> | undefined {
  if (event.type === 'error') return event
  const error = event.type === 'response.failed' && isRecord(event.response) ? event.response.error : undefined
  return isRecord(error) && error.type === 'virelo_gateway_error' ? error : undefined
}
