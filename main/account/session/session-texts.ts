/*
 * Maps session situations to the Chinese sentences shown to the user, and words a sign-in that
 * failed after its password was accepted.
 */
import {
  accountChangedMessage,
  DesktopError,
  isTransientConnection,
  standardMessages,
} from '../../../common/errors/index.ts'

export const sessionTexts = {
  changed: standardMessages.SESSION_CHANGED,
  changedTryAgain: accountChangedMessage,
  loginRequired: '请先登录 Virelo。',
  loginRequiredForResearch: '请先登录 Virelo，再使用研究和共享功能。',
  noServices: '企业版使用本地工作台，不提供官方账号服务。',
  pendingExpired: '临时登录验证已过期，请重新登录。',
  restorePaused: '登录恢复已暂停，保存的会话仍保留。可以重试恢复或重新登录。',
  restoreUnavailable: '登录恢复暂不可用。会话仍保留，请检查网络或系统安全存储后重试。',
  restoreOffline: '暂时无法连接账户服务，登录信息已保留。',
  logoutUnconfirmed: '本机已退出；服务端注销未确认。',
}

/** What the user reads when the password was accepted and the rest of the sign-in failed. */
export function unfinishedSignInText(error: unknown): string | undefined {
  // The caller has to supply its own text for other errors.
  if (!(error instanceof DesktopError)) return undefined
  if (isTransientConnection(error)) return '登录验证已完成，账户资料暂时无法读取。连接恢复后会继续，无需重新输入密码。'
  // These two codes show their own message alone, without the promise of a retry that needs no
  // password.
  if (error.code === 'SESSION_INVALID' || error.code === 'CREDENTIAL_STORE') return error.message
  return `登录验证已完成，账户资料暂时无法读取。可重试完成登录，无需再次提交密码。 ${error.message}`
}
