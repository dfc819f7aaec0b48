/*
 * Tells the home store's error and, for a held submission, offers the ways out of it. With nothing
 * held, an error can be retried and no error shows nothing. With one held, the receipt decides: a
 * recorded submission leads to its session, one without a receipt can be checked or sent again,
 * and either can be cleared.
 */
import { useStore } from '../../base/index.ts'
import { Button, Notice, NoticeFooter, RetryNotice } from '../../ui/index.ts'
import type { HomeStore } from './home-store.ts'

export function HomeNotice({ home }: { home: HomeStore }) {
  const { error, busy, receipt, isHeld } = useStore(home, ({ error, busy, receipt, submission }) => ({
    error,
    busy,
    receipt,
    isHeld: submission !== null,
  }))
  const { actions } = home
  // Closing empties the message alone. A held submission then keeps its notice, with the default
  // text and no close button.
  const onClose = error ? () => home.setError('') : undefined
  if (!isHeld) {
    return error ? (
      <RetryNotice onRetry={() => home.retry()} onClose={onClose}>
        {error}
      </RetryNotice>
    ) : null
  }
  // A held submission locks the composer, so its buttons outlast the notice's text.
  if (busy && !error) return null
  return (
    <Notice role={error ? 'alert' : 'status'} onClose={onClose}>
      {error || '本次提交尚未处理完。'}
      <NoticeFooter>
        {receipt ? (
          <Button size="sm" disabled={busy} onClick={() => actions.open(receipt.sessionId)}>
            前往会话处理
          </Button>
        ) : (
          <>
            <Button size="sm" disabled={busy} onClick={() => actions.reconcile()}>
              核对提交
            </Button>
            <Button size="sm" disabled={busy} onClick={() => actions.send()}>
              重试本次提交
            </Button>
          </>
        )}
        <Button size="sm" disabled={busy} onClick={() => home.clear()}>
          清空草稿
        </Button>
      </NoticeFooter>
    </Notice>
  )
}
