import type { BridgeResult } from '../../../common/bridge/index.ts'
import { DesktopError, type ErrorCode, hasCode } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'

interface ServiceResponse {
  status: number
  /** The parsed body when it is JSON, else its text. */
  data: unknown
}

/** A request that the main process refused, or that the service answered with a status outside 200–299. */
export class DesktopRequestError extends DesktopError {
  constructor(
    message: string,
    code: string,
    readonly response?: ServiceResponse,
    readonly retryAfterMs?: number,
    readonly requestId?: string,
  ) {
    super(code, message)
  }
}

export function valueOrThrow<Value>(result: BridgeResult<Value>): Value {
  if (!result.ok) throw new DesktopRequestError(result.message, result.code)
  return result.value
}

/** Views stay silent about requests that they called off themselves. */
export function isRequestCancelled(error: unknown): boolean {
  return (isRecord(error) && error.name === 'AbortError') || hasCode(error, 'ERR_CANCELED', 'CANCELLED')
}

/** Whether this code means that the account is no longer the one the window believes in. */
export function isSessionFailure(code: ErrorCode): boolean {
  return code === 'SESSION_INVALID' || code === 'SESSION_CHANGED' || code === 'LOGIN_REQUIRED'
}
