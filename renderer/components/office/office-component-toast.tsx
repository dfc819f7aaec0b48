/*
 * Shows the progress or failure of the Office component as a small toast. The store decides
 * whether it is visible; closing it only hides it, and the work goes on.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, CloseButton, Icon, InlineError } from '../../ui/index.ts'
import { OfficeToastStore } from './office-toast-store.ts'

export function OfficeComponentToast() {
  const store = useOwnedStore(() => new OfficeToastStore(window.desktop))
  const { status, retryError } = useStore(store)
  // The component stays mounted while it draws nothing, so the store keeps following and can bring
  // the toast back.
  if (!status || !store.shown) return null
  // Only a failure gets the retry button and the danger tone; the other phases that reach this
  // line are busy ones.
  const failed = status.phase === 'error'
  return (
    <div className="vrd-toast" role="status" aria-label="Office 组件状态">
      <Icon name="FileText" tone={failed ? 'danger' : 'brand'} />
      <b>{status.message}</b>
      <CloseButton
        label="关闭 Office 状态提示"
        title="关闭提示，后台任务继续"
        className="vrd-toast-close"
        iconSize={14}
        onClick={() => store.close()}
      />
      {retryError && <InlineError>{retryError}</InlineError>}
      {status.phase === 'downloading' && (
        <progress aria-label="Office 组件下载进度" max={status.bytes} value={status.downloaded ?? 0} />
      )}
      {failed && (
        <div className="vrd-toast-actions">
          <Button size="sm" onClick={() => store.retry()}>
            重试
          </Button>
        </div>
      )}
    </div>
  )
}
