/*
 * Draws a notice with its actions while the account's status is `restoring` or `recovery-needed`,
 * and nothing in another status. The status picks the tone and the buttons. What the user chooses
 * goes to the desktop through the root store, whose `busy` flag comes back here and disables the
 * retry.
 */
import type { AccountState, RecoverAccountRequest } from '../../../common/account/index.ts'
import { ErrorReportNotice, useGuardedNavigate, useStore } from '../../base/index.ts'
import { Button, NoticeFooter } from '../../ui/index.ts'
import type { RootStore } from './root-store.ts'

/** Says that the saved sign-in is being restored, or could not be. */
export function AccountRecoveryNotice({ root, account }: { root: RootStore; account: AccountState }) {
  const busy = useStore(root, state => state.busy)
  const navigate = useGuardedNavigate()
  const { status, message } = account
  // Has to stay below the hooks: React needs the same hooks in the same order on each render, and
  // the status changes while this is mounted.
  if (status !== 'restoring' && status !== 'recovery-needed') return null

  // Goes through the store so that the leave guards are asked first and a failure ends in the
  // root's `alert`.
  const recover = (action: RecoverAccountRequest) => root.runDesktopAction(() => window.desktop.recoverAccount(action))
  return (
    <ErrorReportNotice
      flush
      icon="Cloud"
      tone={status === 'restoring' ? undefined : 'warning'}
      noticeKey={`${status}:${message}`}
      className={status === 'restoring' ? 'vrd-when-slow' : undefined}
    >
      <span>{message ?? '正在恢复登录…'}</span>
      <NoticeFooter>
        {status === 'restoring' ? (
          <Button size="sm" onClick={() => recover('pause')}>
            暂不恢复
          </Button>
        ) : (
          <>
            <Button size="sm" disabled={busy} onClick={() => recover('retry')}>
              重试恢复登录
            </Button>
            <Button size="sm" onClick={() => navigate('/login')}>
              重新登录
            </Button>
          </>
        )}
      </NoticeFooter>
    </ErrorReportNotice>
  )
}
