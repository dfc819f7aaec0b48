import { accountChangedMessage, standardMessages } from '../../../common/errors/index.ts'
import { DesktopRequestError } from './request-error.ts'

/** The revision to pin a request to. A caller that began under another one is refused. */
export async function signedInRevision(expected?: number): Promise<number> {
  const snapshot = await window.desktop.snapshot()
  const account = snapshot.ok ? snapshot.value.account : undefined
  if (account?.status !== 'signed-in') throw new DesktopRequestError(standardMessages.LOGIN_REQUIRED, 'LOGIN_REQUIRED')
  if (expected !== undefined && expected !== account.revision) {
    throw new DesktopRequestError(accountChangedMessage, 'SESSION_CHANGED')
  }
  return account.revision
}
