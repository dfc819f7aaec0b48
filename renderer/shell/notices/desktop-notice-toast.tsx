/*
 * Draws the newest message notice as a toast, or nothing without one. The store made here decides
 * when it appears and goes. Clicking the body opens the conversation, and the message of a failed
 * opening takes the place of the hint.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { CloseButton, Icon } from '../../ui/index.ts'
import { DesktopNoticeStore } from './desktop-notice-store.ts'
import './notices.css'

export function DesktopNoticeToast({ revision }: { revision: number }) {
  const store = useOwnedStore(() => new DesktopNoticeStore(window.desktop, revision))
  const { notice, error, opening } = useStore(store)
  if (!notice) return null
  return (
    <div className="vrd-toast" role="status">
      <button type="button" className="vrd-toast-open" disabled={opening} onClick={() => store.open()}>
        <Icon name="MessageCircle" tone="brand" />
        <b>{notice.title}</b>
        <small>{error || '点击查看'}</small>
      </button>
      <CloseButton label="关闭消息提醒" className="vrd-toast-close" iconSize={14} onClick={() => store.hide()} />
    </div>
  )
}
