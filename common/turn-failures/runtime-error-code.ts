import { isRecord } from '../../lib/pure/records.ts'
import { errorCodeFromMessage } from '../errors/index.ts'
import { parseGatewayFailure } from './gateway-failure.ts'
import { quotaNoticeFromError } from './quota-notice.ts'

interface TurnError {
  message?: unknown
  additionalDetails?: unknown
  /** The kind of the error, as a text or as the only key of an object. */
  divurErrorInfo?: unknown
}

const codesByKind = new Map<unknown, string>([
  ['contextWindowExceeded', 'MODEL_CONTEXT_EXCEEDED'],
  ['sessionBudgetExceeded', 'MODEL_SESSION_BUDGET_EXCEEDED'],
  ['usageLimitExceeded', 'MODEL_USAGE_LIMIT_EXCEEDED'],
  ['rateLimitExceeded', 'MODEL_REQUEST_RATE_LIMITED'],
  ['serverOverloaded', 'MODEL_OVERLOADED'],
  ['unauthorized', 'MODEL_UNAUTHORIZED'],
  ['sandboxError', 'TOOL_SANDBOX_ERROR'],
  ['responseStreamDisconnected', 'MODEL_STREAM_DISCONNECTED'],
  ['responseStreamConnectionFailed', 'MODEL_STREAM_CONNECTION_FAILED'],
  ['httpConnectionFailed', 'MODEL_CONNECTION_FAILED'],
  ['threadRollbackFailed', 'RUNTIME_ROLLBACK_FAILED'],
])

/** The most telling code for a failed turn: what a service said goes before what the runtime made of it. */
export function runtimeErrorCode(error: TurnError): string {
  const { message, divurErrorInfo: info } = error
  return (
    parseGatewayFailure(info)?.code ??
    quotaNoticeFromError(error)?.code ??
    codeNamedIn(message) ??
    codesByKind.get(isRecord(info) ? Object.keys(info)[0] : info) ??
    'TURN_FAILED'
  )
}

function codeNamedIn(message: unknown): string | undefined {
  const code = errorCodeFromMessage(typeof message === 'string' ? message : '')
  return code === 'CLIENT_ERROR' ? undefined : code
}
