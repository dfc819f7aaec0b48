/*
 * Builds web tool errors: one looks its text up by code, the other always reports a changed
 * account.
 */
import { type WebToolErrorCode, webToolErrorTexts } from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'

export function webToolError(code: WebToolErrorCode): DesktopError {
  return new DesktopError(code, webToolErrorTexts[code])
}

export function accountChanged(): DesktopError {
  return new DesktopError('SESSION_CHANGED', '账号已变更。')
}
