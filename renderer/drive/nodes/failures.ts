import { isValiError } from 'valibot'
import { DesktopRequestError, refusalDetail } from '../../base/index.ts'

/** `fallback` words a failure that has no message for the user, such as an answer of the wrong shape. */
export function failureText(error: unknown, fallback: string): string {
  return (error instanceof Error && !isValiError(error) && error.message) || fallback
}

/** The code with which the service refused, or '' when it didn't. */
export function serviceCodeOf(error: unknown): string {
  const { code } = refusalDetail(error instanceof DesktopRequestError ? error.response?.data : undefined)
  return typeof code === 'string' ? code : ''
}
