/*
 * Draws one open preview: a header with the file's size, rights and actions, then whichever of
 * waiting text, error or content the tab holds. The tab comes in as a prop, while the busy state,
 * scope and error text are read live from the page's stores. Download and share go back to the
 * page, and closing is left to the caller, who also decides where the focus goes.
 */
import type { DriveNode } from '../../../common/drive/index.ts'
import { useStore } from '../../base/index.ts'
import { FilePreviewHost } from '../../previews/index.ts'
import { CloseButton, IconButton, Notice, RetryNotice } from '../../ui/index.ts'
import { formatCompactBytes } from '../nodes/node-labels.ts'
import { mayManage } from '../nodes/rights.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { useBusy } from '../page/use-page-status.ts'
import { Waiting } from '../page/waiting.tsx'
import type { DrivePreviewTab } from './preview-tabs-store.ts'

interface DrivePreviewPanelProps {
  page: DrivePageStore
  tab: DrivePreviewTab
  onClose: () => void
}

/**
 * Retry opens the same node again. Its version matches the tab's, so the tab is kept, and since a
 * failed tab has neither content nor a read under way, the store reads the file anew. Close gets
 * the focus when the panel mounts, so the keyboard starts inside the preview.
 */
export function DrivePreviewPanel({ page, tab: { node, file, loading, error }, onClose }: DrivePreviewPanelProps) {
  const busy = useBusy(page)
  // Whether a file may be shared depends on the scope of the listing as well as on the node, so a
  // change of scope must render this again.
  const canShare = useStore(page.listing, ({ scope }) => mayManage(scope, node))
  return (
    <section className="vrd-drive-preview" aria-label="云盘文件预览">
      <header>
        <div>
          <b title={node.name}>{node.name}</b>
          <small>
            {formatCompactBytes(node.size_bytes)} · {rightOn(node)}
          </small>
        </div>
        <IconButton
          label={`下载 ${node.name}`}
          title="下载"
          icon="Download"
          disabled={busy || loading}
          onClick={() => page.commands.download(node)}
        />
        {canShare && (
          <IconButton
            label={`分享 ${node.name}`}
            title="分享"
            icon="Share2"
            disabled={busy}
            onClick={() => page.showDialog({ kind: 'share', node })}
          />
        )}
        <CloseButton autoFocus label={`关闭 ${node.name}`} title="关闭当前标签" disabled={busy} onClick={onClose} />
      </header>
      <PageFailure page={page} />
      {loading && <Waiting>正在读取并校验文件…</Waiting>}
      {error && (
        <RetryNotice flush onRetry={() => page.previews.open(node)}>
          {error}
        </RetryNotice>
      )}
      {file && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
        <div className="vrd-drive-preview-content" tabIndex={0}>
          <FilePreviewHost file={file} />
        </div>
      )}
    </section>
  )
}

/** The listing's banner is hidden behind a preview, and a download that failed in silence would pass for done. */
function PageFailure({ page }: { page: DrivePageStore }) {
  // An empty text means no error and draws nothing. Closing the notice clears the text that the
  // listing's banner shares.
  const error = useStore(page.operations, state => state.error)
  return (
    error && (
      <Notice role="alert" flush onClose={() => page.operations.showError('')}>
        {error}
      </Notice>
    )
  )
}

function rightOn({ effective_permission }: DriveNode): string {
  // Whatever is neither "manage" nor "write" gets the label for reading only.
  if (effective_permission === 'manage') return '可管理'
  return effective_permission === 'write' ? '可编辑' : '可阅读'
}
