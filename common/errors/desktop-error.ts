import { asErrorCode, type ErrorCode } from './compared-codes.ts'
import { type StandardCode, standardMessages } from './standard-messages.ts'

/** Ties a failure to the request that caused it. */
export interface DiagnosticContext {
  operation_id?: string
  request_id?: string
  trace_id?: string
  span_id?: string
  module?: string
  stage?: string
  reason_code?: string
}

/** Plain data only: it crosses the bridge as it is. */
export interface ErrorDetails {
  diagnostic?: DiagnosticContext
  [key: string]: unknown
}

/** A failure with a stable code for programs and a sentence for the user. */
export class DesktopError extends Error {
  override readonly name = 'DesktopError'
  readonly code: ErrorCode

  constructor(
    code: string,
    message: string,
    readonly details?: ErrorDetails,
    options?: ErrorOptions,
  ) {
    super(message, options)
    this.code = asErrorCode(code)
  }
}

export function standardError(code: StandardCode, options?: ErrorOptions): DesktopError {
  return new DesktopError(code, standardMessages[code], undefined, options)
}

export function invalidInput(message: string): DesktopError {
  return new DesktopError('INVALID_INPUT', message)
}
