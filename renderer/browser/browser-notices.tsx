/*
 * Shows what went wrong above the page: a retry for a link that didn't open, and one alert for
 * everything else. The alert's text is the first there is of a control refusal that applies to the
 * task, the active tab's error and the store's notice.
 */
import { browserControlErrorText, controlErrorApplies, ErrorReportNotice, useStore } from '../base/index.ts'
import { Button, Icon, RetryNotice } from '../ui/index.ts'
import { type BrowserChromeStore, selectActiveTab, selectNotice } from './browser-chrome-store.ts'

export function BrowserNotices({ store }: { store: BrowserChromeStore }) {
  const { task, error, linkFailed } = useStore(store)
  const tab = useStore(store, selectActiveTab)
  const notice = useStore(store, selectNotice)
  const refusal = controlErrorApplies(error, task)
  // A refusal enters here as it came, and is put into words only when rendered; the notice key and
  // the dismissal both use the raw value. The reload button depends on the tab's error alone, so
  // it also appears beneath a refusal.
  const message = refusal || tab?.error?.message || notice

  return (
    <>
      {linkFailed && (
        <RetryNotice data-flush="" retryLabel="重试打开链接" onRetry={() => store.retryLink()}>
          链接暂未打开。
        </RetryNotice>
      )}
      {message && (
        <ErrorReportNotice
          key={tab?.id}
          flush
          role="alert"
          className="vrd-browser-notice"
          noticeKey={message}
          onDismiss={() => store.dismiss(message)}
        >
          {refusal ? browserControlErrorText(refusal) : message}
          {tab?.error && (
            <Button size="sm" onClick={() => store.actOnPage('reload')}>
              <Icon name="RefreshCw" size={14} />
              重试网页
            </Button>
          )}
        </ErrorReportNotice>
      )}
    </>
  )
}
