/*
 * Turns the number of a failed load into the code and sentence of a `TabError`, by a range for
 * certificates, then by a table, and else with a general failure.
 */
import type { TabError } from './task-state.ts'

const authCancelled = { code: 'AUTH_CANCELLED', message: '网站或代理认证未完成。' }

const netErrors = new Map<number, TabError>([
  [-105, { code: 'DNS_FAILED', message: '无法解析网站地址，请检查网址和网络。' }],
  [-106, { code: 'OFFLINE', message: '网络已断开，请连接网络后重试。' }],
  [-310, { code: 'REDIRECT_LOOP', message: '网站重定向次数过多。' }],
  [-108, authCancelled],
  [-111, authCancelled],
])

const certificateError = { code: 'CERTIFICATE_ERROR', message: '网站证书验证失败，未跳过安全检查。' }
const loadFailed = { code: 'LOAD_FAILED', message: '网页加载失败。可重试，或在系统浏览器中打开；两者登录状态不共享。' }

/** Takes Chromium's negative number for a network error. */
export function describeNetError(number: number): TabError {
  // Both ends belong to the range: -200 and -299 are certificate errors, while -199 and -300 go on
  // to the map and end as `LOAD_FAILED`.
  if (number <= -200 && number >= -299) return certificateError
  return netErrors.get(number) ?? loadFailed
}
