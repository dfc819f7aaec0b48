/*
 * Checks how a raw stream event becomes a gateway failure. The failed helper nests one well-formed
 * error in a response.failed event and lets a test override single fields, so a rejected row shows
 * which change is enough to lose the failure.
 */
import { expect, test } from 'vitest'
import { gatewayFailureFromEvent } from './index.ts'

const requestId = 'req-12345678'
const error = { type: 'virelo_gateway_error', contract_version: 2, code: 'MODEL_FAILED', request_id: requestId }
const failed = (changes: object) => ({ type: 'response.failed', response: { error: { ...error, ...changes } } })

test('a failure is read from the last event of a stream', () => {
  const event = failed({
    http_request_id: 'http-12345678',
    reason_code: 'UPSTREAM_503',
    stage: 'provider',
    retry_action: 'new_turn',
    charge_state: 'not_charged',
  })

  expect(gatewayFailureFromEvent(event, requestId)).toEqual({
    code: 'MODEL_FAILED',
    requestId,
    httpRequestId: 'http-12345678',
    reasonCode: 'UPSTREAM_503',
    stage: 'provider',
    retryAction: 'new_turn',
    chargeState: 'not_charged',
  })
})

test('details that make no sense are dropped, and the failure stays', () => {
  // An event of type error carries the fields at its own top level. Here 'x' is shorter than the 8
  // characters an id needs, and the absent charge_state ends as unknown just like the bad
  // retry_action.
  const event = { ...error, type: 'error', http_request_id: 'x', reason_code: 'free text', stage: 1, retry_action: '?' }

  expect(gatewayFailureFromEvent(event, requestId)).toEqual({
    code: 'MODEL_FAILED',
    requestId,
    retryAction: 'unknown',
    chargeState: 'unknown',
  })
})

// In the rows with no request id and with the 7-character one, both sides agree, so it is the id
// format that rejects them.
test.each([
  ['another request', failed({ request_id: 'req-87654321' }), requestId],
  ['a stream without a request id', failed({ request_id: undefined }), undefined],
  ['a request id that is too short', failed({ request_id: '1234567' }), '1234567'],
  ['another contract', failed({ contract_version: 1 }), requestId],
  ['the error of a provider', failed({ type: 'server_error' }), requestId],
  ['an unknown code', failed({ code: 'MODEL_TIRED' }), requestId],
  ['an event that is no failure', { ...failed({}), type: 'response.completed' }, requestId],
])('%s gives no failure', (_, event, expectedId) => {
  expect(gatewayFailureFromEvent(event, expectedId)).toBeUndefined()
})
