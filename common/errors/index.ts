export { DesktopError, type DiagnosticContext, type ErrorDetails, invalidInput } from './desktop-error.ts'
export { classifyErrorCode, errorCodeFromMessage } from './error-code.ts'
export { toDesktopError } from './to-desktop-error.ts'
