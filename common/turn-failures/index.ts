export {
  type GatewayFailure,
  gatewayFailureCodes,
  gatewayFailureFromEvent,
  parseGatewayFailure,
} from './gateway-failure.ts'
export { isQuotaError, parseQuotaError } from './quota-error.ts'
export {
  describeQuotaError,
  quotaNoticeFromError,
  quotaNoticeText,
} from './quota-notice.ts'
export { runtimeErrorCode } from './runtime-error-code.ts'
