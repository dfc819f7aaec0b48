/*
 * Offers to install the Office component where a document would be shown, and opens the document
 * once the component is ready. The store follows the component's status and starts the
 * installation; one main button changes its label and its action with that status. Until a first
 * status arrives the button is disabled.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, EmptyState, InlineError } from '../../ui/index.ts'
import { OfficePromptStore } from './office-prompt-store.ts'
import './office-prompt.css'

interface OfficeComponentPromptProps {
  name: string
  onOpen: () => void
  onDismiss: () => void
  /**
   * Without it the button for the default application is not drawn.
   */
  onExternal?: () => void
}

/** Stands in the place of a document that needs the Office component. */
export function OfficeComponentPrompt({ name, onOpen, onDismiss, onExternal }: OfficeComponentPromptProps) {
  const store = useOwnedStore(() => new OfficePromptStore(window.desktop))
  const { status, error } = useStore(store)
  const { isPreparing } = store
  const isReady = status?.phase === 'ready'
  const hasFailed = status?.phase === 'error'
  // An error of the request itself comes before the message of a failed phase. That message is
  // hidden while a new attempt is prepared: after a press on reinstall the phase may still be
  // "error", but the old failure no longer shows.
  const failure = error || (hasFailed && !isPreparing && status.message)
  // An empty message also falls back to the general line, not just a missing status.
  const preparingLine = status?.message || '正在准备 Office 预览组件。'
  const installLabel = isPreparing ? '正在准备' : hasFailed ? '重新安装' : '安装组件'
  return (
    <EmptyState className="vrd-office-prompt" aria-label="Office 文件预览" icon="FileText" heading={name}>
      <p role="status">
        {isReady ? 'Office 预览组件已就绪。' : isPreparing ? preparingLine : '此文件需要 Office 预览组件。'}
      </p>
      {status?.phase === 'downloading' && (
        <progress aria-label="Office 组件下载进度" max={status.bytes} value={status.downloaded ?? 0} />
      )}
      {failure && <InlineError>{failure}</InlineError>}
      <div className="vrd-office-prompt-actions">
        <Button
          variant="primary"
          disabled={!status || isPreparing || status.phase === 'unavailable'}
          onClick={isReady ? onOpen : () => store.install()}
        >
          {isReady ? '打开预览' : installLabel}
        </Button>
        {onExternal && <Button onClick={onExternal}>默认应用打开</Button>}
        <Button variant="ghost" onClick={onDismiss}>
          {isPreparing || isReady ? '关闭' : '暂不安装'}
        </Button>
      </div>
    </EmptyState>
  )
}
