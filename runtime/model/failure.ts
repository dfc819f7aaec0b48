/*
 * Gives every failed model request one form: a message, a kind that the client knows, and details.
 * There is one way in for an HTTP refusal and one for a failure event inside a stream. Both look
 * for the error record, then decide the kind from its code, and fall back on the status or the
 * gateway's own fields when the code isn't known.
 */
import type { GatewayFailure, TurnError, TurnErrorName } from '../../common/runtime/index.ts'
import { fieldsOf, isRecord, lookUp, parseJson } from '../../lib/pure/records.ts'

const messageLength = 4000
const detailsLength = 65_536

/** A model request that ended without an answer, named the way the client tells failures apart. */
export class ModelFailure extends Error {
  override readonly name = 'ModelFailure'

  constructor(
    message: string,
    readonly kind: TurnError['divurErrorInfo'],
    readonly details: string | null = null,
  ) {
    // Only the message is cut, to 4000 characters; the details are kept as given.
    super(message.slice(0, messageLength))
  }
}

const kindsByCode: Record<string, TurnErrorName> = {
  context_length_exceeded: 'contextWindowExceeded',
  MODEL_CONTEXT_EXCEEDED: 'contextWindowExceeded',
  insufficient_quota: 'usageLimitExceeded',
  rate_limit_exceeded: 'rateLimitExceeded',
  MODEL_STREAM_INTERRUPTED: 'responseStreamDisconnected',
}

/**
 * Used only when the error's code decides nothing. A 429 with the code insufficient_quota is thus
 * usageLimitExceeded, and a bare 429 is rateLimitExceeded.
 */
const kindsByStatus: Record<number, TurnErrorName> = {
  401: 'unauthorized',
  403: 'unauthorized',
  429: 'rateLimitExceeded',
  502: 'httpConnectionFailed',
  503: 'serverOverloaded',
  504: 'httpConnectionFailed',
}

/** The body goes along whole: the client reads quota windows and their reset times from it. */
export function failureOfRefusal(status: number, body: string): ModelFailure {
  const fields = fieldsOf(parseJson(body))
  // Takes the first of the two that is a record; if neither is, the message and code are looked
  // for at the top of the body. A body without a usable message still gives one that names the
  // status.
  const error = [fields.error, fields.detail].find(isRecord) ?? fields
  const message = textOf(error.message) ?? `The model service answered with status ${status}`
  return new ModelFailure(message, kindOf(error) ?? kindsByStatus[status] ?? 'other', body || null)
}

/** For the events `error`, `response.failed` and `response.incomplete`. */
export function failureOfEvent(event: Record<string, unknown>): ModelFailure {
  const response = fieldsOf(event.response)
  // An incomplete answer carries its reason in a place of its own and has no error record, so it
  // is handled before the search for one.
  if (event.type === 'response.incomplete') {
    const reason = textOf(fieldsOf(response.incomplete_details).reason)
    return new ModelFailure(`The model's answer is incomplete: ${reason ?? 'no reason given'}`, 'other')
  }
  // The error can lie in the response, beside it, or be the event itself.
  const error = [response.error, event.error].find(isRecord) ?? event
  const message = textOf(error.message) ?? textOf(error.code) ?? 'The model request failed'
  // The second version of the gateway's contract brings fields that the client can act on, such as
  // retryAction. They are passed on only if kindOf finds no name: a QUOTA_ code stays
  // usageLimitExceeded in either version.
  const otherwise = error.contract_version === 2 ? { gatewayRequestFailed: gatewayFailureOf(error) } : 'other'
  return new ModelFailure(message, kindOf(error) ?? otherwise, JSON.stringify(error).slice(0, detailsLength))
}

function kindOf(error: Record<string, unknown>): TurnErrorName | undefined {
  const code = textOf(error.code) ?? ''
  // Matched by prefix, so QUOTA_WEEK_EXCEEDED and its like need no entry in the table.
  if (code.startsWith('QUOTA_')) return 'usageLimitExceeded'
  return lookUp(kindsByCode, code)
}

function gatewayFailureOf(error: Record<string, unknown>): GatewayFailure {
  return {
    code: String(error.code),
    requestId: textOf(error.request_id),
    httpRequestId: textOf(error.http_request_id),
    reasonCode: textOf(error.reason_code),
    stage: textOf(error.stage),
    retryAction: textOf(error.retry_action),
    chargeState: textOf(error.charge_state),
  }
}

/**
 * An empty string counts as missing, so that the ?? chains above move on to the next source
 * instead of ending with a blank message.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)
