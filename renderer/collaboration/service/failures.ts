/*
 * Sorts failures by status and code, and words them for the user. `collaborationErrorText` suits
 * background loading, as several of its sentences promise a retry; `failedActionText` wraps it for
 * what the user did once. The yes-or-no functions let callers decide whether to restart their
 * paging or drop what they show.
 */
import { hasCode } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { DesktopRequestError, refusalCode, refusalStatus } from '../../base/index.ts'

/**
 * The code may come with the service's refusal or sit directly on the error object.
 */
function hasServiceCode(error: unknown, code: string): boolean {
  return refusalCode(error) === code || fieldsOf(error).code === code
}

export function isCursorInvalid(error: unknown): boolean {
  return hasServiceCode(error, 'VIRCONNECT_PAGINATION_CURSOR_INVALID')
}

export function isServerOrNetworkFailure(error: unknown): boolean {
  return refusalStatus(error) >= 500 || hasCode(error, 'NETWORK_TIMEOUT', 'NETWORK_UNAVAILABLE')
}

/**
 * The order decides. A 504 with the code VIRCONNECT_TIMEOUT gets its own sentence only because the
 * codes are tested before the general case of 500 and above.
 */
export function collaborationErrorText(error: unknown, fallback: string): string {
  const status = refusalStatus(error)
  if (status === 401 || hasCode(error, 'SESSION_INVALID', 'LOGIN_REQUIRED')) return '登录已失效，请重新登录。'
  if (status === 403) return '无权访问此资源，请确认成员权限。'
  if (status === 429) return '请求过于频繁，稍后自动重试。'
  if (isCursorInvalid(error)) return '协作数据暂时无法加载，请稍后重试。'
  if (hasServiceCode(error, 'VIRCONNECT_MESSAGE_RECALL_EXPIRED')) return '消息发送已超过 10 分钟，无法撤回。'
  if (hasServiceCode(error, 'VIRCONNECT_TIMEOUT')) return '协作服务响应超时，正在重试。'
  if (hasServiceCode(error, 'VIRCONNECT_UNAVAILABLE')) return '协作服务暂时不可用，正在重试。'
  if (isServerOrNetworkFailure(error)) return '连接暂时中断，正在重试。'
  // The detail may be plain text or an object with a message. ' 名称过长 ' is shown trimmed, and blank
  // text gives the fallback.
  const { detail } = fieldsOf(error instanceof DesktopRequestError ? error.response?.data : undefined)
  const said = typeof detail === 'string' ? detail : fieldsOf(detail).message
  return (typeof said === 'string' && said.trim()) || fallback
}

/** Nobody repeats what the user has asked for once, so an outage reads as its failure. */
export function failedActionText(error: unknown, fallback: string): string {
  // The general sentence for 429 promises an automatic retry, so an action needs its own.
  if (refusalStatus(error) === 429) return '请求过于频繁，请稍后再试。'
  return isServerOrNetworkFailure(error) ? fallback : collaborationErrorText(error, fallback)
}

export const actionFailedText = '操作失败，请重试'

/** For the conversation's tools, which show a failure in its own words. */
export const actionErrorText = (error: unknown): string => failureText(error, actionFailedText)

export function isRefused(failure: unknown): boolean {
  return refusalStatus(failure) === 401 || refusalStatus(failure) === 403
}

/** The empty text while nothing has failed. */
export function shownFailure(failure: unknown, fallback: string): string {
  return failure ? collaborationErrorText(failure, fallback) : ''
}

/** What was loaded before such a failure may no longer be shown. */
export function isAccessLost(failure: unknown): boolean {
  // Narrower than `isRefused`: a 401 status doesn't count by itself, only with one of these codes.
  return refusalStatus(failure) === 403 || hasCode(failure, 'SESSION_INVALID', 'LOGIN_REQUIRED')
}
