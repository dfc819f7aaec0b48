import type { ErrorCode, ErrorDetails } from '../errors/index.ts'

export interface BridgeFailure {
  ok: false
  code: ErrorCode
  message: string
  details?: ErrorDetails
}

/** The answer of every gated channel. A refusal is an answer, never a rejection. */
export type BridgeResult<Value> = { ok: true; value: Value } | BridgeFailure
