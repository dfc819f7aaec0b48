/*
 * Builds the errors with which browser requests are refused, each with a fixed code and a text for
 * the user, and turns a failed address normalisation into `invalidInput` that keeps its message.
 */
import { normalizeAddress } from '../../common/browser/index.ts'
import { DesktopError, invalidInput } from '../../common/errors/index.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'

export function ownerMismatch(message = '账号已切换。'): DesktopError {
  return new DesktopError('OWNER_MISMATCH', message)
}

export function readOnly(): DesktopError {
  return new DesktopError('BROWSER_READ_ONLY', '当前无法操作此网页，请稍后重试。')
}

/** `normalizeAddress`, with a refusal that crosses the bridge in its own words. */
export function requireAddress(input: unknown): string {
  try {
    return normalizeAddress(input)
  } catch (error) {
    throw invalidInput(messageOf(error))
  }
}
