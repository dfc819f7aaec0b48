/*
 * Checks which source wins when an error carries several: the gateway failure, then a quota error,
 * a code named in the message, the error's kind, and at last TURN_FAILED.
 */
import { expect, test } from 'vitest'
import { runtimeErrorCode } from './index.ts'

const gateway = { gatewayRequestFailed: { code: 'MODEL_STREAM_FAILED', requestId: 'req-12345678' } }

// The kind 'constructor' makes sure that no inherited object property is taken for a code.
test.each([
  [{ message: '周额度已用完', divurErrorInfo: gateway }, 'MODEL_STREAM_FAILED'],
  [{ message: 'MODEL_BUSY', additionalDetails: '周额度已用完' }, 'QUOTA_WEEK_EXCEEDED'],
  [{ message: 'It says MODEL_CONTEXT_EXCEEDED.', divurErrorInfo: 'serverOverloaded' }, 'MODEL_CONTEXT_EXCEEDED'],
  [{ message: 'busy', divurErrorInfo: 'serverOverloaded' }, 'MODEL_OVERLOADED'],
  [{ divurErrorInfo: { unauthorized: {} } }, 'MODEL_UNAUTHORIZED'],
  [{ divurErrorInfo: 'constructor' }, 'TURN_FAILED'],
  [{ message: 7, divurErrorInfo: null }, 'TURN_FAILED'],
])('%j has the code %s', (error, code) => {
  expect(runtimeErrorCode(error)).toBe(code)
})
