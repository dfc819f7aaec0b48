export {
  type GatewayFailure,
  gatewayFailureCodes,
  gatewayFailureFromEvent,
  parseGatewayFailure,
} from './gateway-failure.ts'
export { extractJsonObject } from './json-in-text.ts'
export { isQuotaCode, isQuotaError, parseQuotaError, type QuotaCode, type QuotaErrorInfo } from './quota-error.ts'
export {
  describeQuotaError,
  formatQuotaResetTime,
  type QuotaNotice,
  quotaNoticeFromError,
  quotaNoticeText,
} from './quota-notice.ts'
export { isServiceRequestId } from './request-id.ts'
export { runtimeErrorCode } from './runtime-error-code.ts'
