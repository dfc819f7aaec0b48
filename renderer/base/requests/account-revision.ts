import { DesktopRequestError } from './request-error.ts'

export const accountChangedMessage = '账户已变更，请重新操作。'

/** The revision to pin a request to. A caller that began under another one is refused. */
export async function signedInRevision(expected?: number): Promise<number> {
  const snapshot = await window.desktop.snapshot()
  const account = snapshot.ok ? snapshot.value.account : undefined
  if (account?.status !== 'signed-in') throw new DesktopRequestError('请先登录。', 'LOGIN_REQUIRED')
  if (expected !== undefined && expected !== account.revision) {
    throw new DesktopRequestError(accountChangedMessage, 'SESSION_CHANGED')
  }
  return account.revision
}
