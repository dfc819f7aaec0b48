/*
 * Describes why a model request failed and turns that into the event that closes its stream. The
 * table of codes is also the source of the code type, so each code has a stage, which `toEvent`
 * looks up.
 */
import type { ModelEvent } from './model.ts'

const stages = {
  IMAGE_PREPARATION_FAILED: 'image_prepare',
  IMAGE_UPLOAD_BUSY: 'image_prepare',
  IMAGE_FILE_NOT_FOUND: 'image_prepare',
  IMAGE_STORAGE_UNAVAILABLE: 'image_prepare',
  IMAGE_PROVIDER_UPLOAD_FAILED: 'image_prepare',
  IMAGE_PROVIDER_RECEIPT_INVALID: 'image_prepare',
  IMAGE_UPLOAD_LEASE_LOST: 'image_prepare',
  CAPTURE_SPOOL_FAILED: 'capture',
  MODEL_STREAM_FAILED: 'provider',
  MODEL_UPSTREAM_RATE_LIMITED: 'provider',
  MODEL_UPSTREAM_REJECTED: 'provider',
  MODEL_CONTEXT_EXCEEDED: 'provider',
  MODEL_FAILED: 'provider',
} as const

export type FailureCode = keyof typeof stages

export interface FailureDetails {
  reason_code?: string
  retry_action?: 'new_turn' | 'query_original'
  charge_state?: 'not_charged' | 'charged' | 'pending'
}

export class ModelFailure extends Error {
  constructor(
    readonly code: FailureCode,
    message: string,
    private readonly details: FailureDetails = {},
  ) {
    super(message)
  }

  /** The last event of a failed request, in version 2 of the gateway's error contract. */
  toEvent(requestId: string, httpRequestId: string): ModelEvent {
    // The details are spread last and override the defaults: with `reason_code:
    // 'GATEWAY_RESTARTED'` the code and stage stay, but the reason is no longer the code. A detail
    // that is explicitly undefined overrides too.
    const error = {
      type: 'virelo_gateway_error',
      contract_version: 2,
      code: this.code,
      message: this.message,
      request_id: requestId,
      http_request_id: httpRequestId,
      stage: stages[this.code],
      reason_code: this.code,
      retry_action: 'new_turn',
      charge_state: 'not_charged',
      ...this.details,
    }
    return { type: 'response.failed', response: { object: 'response', status: 'failed', error } }
  }
}
