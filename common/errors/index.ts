export { asErrorCode, type ErrorCode, hasCode, isAccountInDoubt, isTransientConnection } from './compared-codes.ts'
export {
  DesktopError,
  type DiagnosticContext,
  type ErrorDetails,
  invalidInput,
  standardError,
} from './desktop-error.ts'
export { classifyErrorCode, errorCodeFromMessage } from './error-code.ts'
export { accountChangedMessage, standardMessages } from './standard-messages.ts'
export { toDesktopError } from './to-desktop-error.ts'
