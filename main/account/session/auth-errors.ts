import type { AuthRouteKind } from '../../../common/account/index.ts'
import { DesktopError, type DiagnosticContext } from '../../../common/errors/index.ts'
import { fieldsOf, isIntegerBetween, isKeyOf } from '../../../lib/pure/records.ts'

export const authErrorMessages = {
  NETWORK_TIMEOUT: '账户服务响应超时，请稍后重试。',
  CONNECTION_RESET: '账户服务连接中断，请稍后重试。',
  NETWORK_UNAVAILABLE: '暂时无法连接账户服务，请稍后重试。',
  REDIRECT_REFUSED: '账户服务发生了不允许的重定向，请联系支持。',
  UPDATE_REQUIRED: '当前客户端版本过低，请更新到最新版本后再登录。',
  ACCOUNT_UNAVAILABLE: '账户服务暂时不可用，请稍后重试。',
  RATE_LIMITED: '请求过于频繁，请等待服务端重试时间后再试。',
  AUTH_FAILED: '账户验证未通过，请检查输入或稍后重试。',
  PASSWORD_INCORRECT: '密码不正确，请重新输入或找回密码。',
  ACCOUNT_NOT_REGISTERED: '该手机号尚未注册，请先注册。',
  ACCOUNT_ALREADY_REGISTERED: '该手机号已注册，请登录或找回密码。',
  ACCOUNT_DISABLED: '该账号已停用，请联系支持。',
  ACCOUNT_LOCKED: '密码尝试次数已达上限，请稍后重试或找回密码。',
  AUTH_INPUT_INVALID: '请检查手机号、验证码和密码格式。',
  OTP_INVALID: '验证码不正确，请重新输入。',
  OTP_ATTEMPTS_EXHAUSTED: '验证码尝试次数已达上限，请重新获取。',
  OTP_EXPIRED_OR_MISSING: '验证码已失效，请重新获取。',
  SESSION_INVALID: '登录已失效，请重新登录。',
  INVALID_SERVICE: '账户接口响应无法识别。',
  CREDENTIAL_STORE: '登录凭证暂时无法保存，请检查系统安全存储。',
  CANCELLED: '登录已取消。',
}

export type AuthErrorCode = keyof typeof authErrorMessages

/** The codes about what the user typed, each with the only status that it is believed with. */
const authStatusCodes: Partial<Record<AuthErrorCode, number>> = {
  PASSWORD_INCORRECT: 400,
  ACCOUNT_NOT_REGISTERED: 404,
  ACCOUNT_ALREADY_REGISTERED: 409,
  ACCOUNT_DISABLED: 403,
  ACCOUNT_LOCKED: 423,
  AUTH_INPUT_INVALID: 422,
  OTP_INVALID: 400,
  OTP_ATTEMPTS_EXHAUSTED: 400,
  OTP_EXPIRED_OR_MISSING: 400,
}

/** What older services say in place of a code. No other text of theirs is shown to the user. */
const recognisedTexts = [
  /^验证码无效或已过期$/,
  /^验证码错误次数过多，请重新获取$/,
  /^该手机号已注册$/,
  /^手机号或密码错误(?:，还有 [0-5] 次尝试机会)?$/,
  /^密码错误次数过多，账号已锁定，请 \d{1,3} 分钟后再试$/,
  /^连续输入错误 5 次，账号已被锁定 15 分钟$/,
  /^账号已停用，请联系支持$/,
]

const referralRefusals = new Map<unknown, string>([
  ['REFERRAL_CODE_INVALID', '邀请码无效或已停用，请核对后重试，或清空邀请码继续注册。'],
  ['REFERRAL_ACCOUNT_INELIGIBLE', '此账号不能参加邀请奖励，请清空邀请码继续注册。'],
])

const networkCauses = new Map<unknown, AuthErrorCode>([
  ['ECONNRESET', 'CONNECTION_RESET'],
  ['UND_ERR_SOCKET', 'CONNECTION_RESET'],
  ['ETIMEDOUT', 'NETWORK_TIMEOUT'],
  ['UND_ERR_CONNECT_TIMEOUT', 'NETWORK_TIMEOUT'],
  ['UND_ERR_HEADERS_TIMEOUT', 'NETWORK_TIMEOUT'],
  ['UND_ERR_BODY_TIMEOUT', 'NETWORK_TIMEOUT'],
])

/** A failure in the table's words, before it is tied to its request. */
export function authFailure(code: AuthErrorCode, message = authErrorMessages[code]): DesktopError {
  return new DesktopError(code, message)
}

/** Adds the number that support asks for, unless the fault is in what the user typed. */
export function withDiagnostics({ code, message }: DesktopError, trace: DiagnosticContext): DesktopError {
  const text = code in authStatusCodes ? message : `${message} 诊断编号：${trace.request_id}`
  return new DesktopError(code, text, { diagnostic: { ...trace, module: 'account', stage: 'send', reason_code: code } })
}

/** What an answer outside 2xx means. */
export function refusalOf(kind: AuthRouteKind, status: number, answer: unknown): DesktopError {
  const body = fieldsOf(answer)
  const detail = fieldsOf(body.detail)
  const carrier = body.code === undefined || body.code === null ? detail : body
  if (kind !== 'profile' && isAuthErrorCode(carrier.code) && authStatusCodes[carrier.code] === status) {
    return authFailure(carrier.code, inputFaultText(carrier.code, carrier))
  }
  const referralText = kind === 'register' ? referralRefusals.get(detail.code) : undefined
  if (referralText) return authFailure('AUTH_FAILED', referralText)
  const text = isRecognisedText(body.detail) ? body.detail : undefined
  if (kind === 'login' && (status === 400 || status === 401) && text?.startsWith('手机号或密码错误')) {
    return authFailure('PASSWORD_INCORRECT', text)
  }
  return authFailure(kind === 'profile' ? 'ACCOUNT_UNAVAILABLE' : 'AUTH_FAILED', text)
}

/** What a failure of `fetch` means. */
export function networkFailureOf(error: unknown, redirectCode: AuthErrorCode): DesktopError {
  if (fieldsOf(error).name === 'TimeoutError') return authFailure('NETWORK_TIMEOUT')
  const cause = fieldsOf(fieldsOf(error).cause)
  if (cause.message === 'unexpected redirect') return authFailure(redirectCode)
  return authFailure(networkCauses.get(cause.code) ?? 'NETWORK_UNAVAILABLE')
}

export function isAuthErrorCode(code: unknown): code is AuthErrorCode {
  return isKeyOf(authErrorMessages, code)
}

function inputFaultText(code: AuthErrorCode, said: Record<string, unknown>): string {
  if (code === 'PASSWORD_INCORRECT' && isIntegerBetween(said.remaining_attempts, 1, 4)) {
    return `${authErrorMessages[code]}还可尝试 ${said.remaining_attempts} 次。`
  }
  if (code === 'ACCOUNT_LOCKED' && isIntegerBetween(said.retry_after_seconds, 1, 86_400)) {
    return `密码尝试次数已达上限，请 ${Math.ceil(said.retry_after_seconds / 60)} 分钟后重试，或找回密码。`
  }
  return authErrorMessages[code]
}

function isRecognisedText(detail: unknown): detail is string {
  return typeof detail === 'string' && recognisedTexts.some(pattern => pattern.test(detail))
}
