/*
 * Shows the cloud upload tasks in a dialog: a page of tasks beside the chosen one, or that one
 * alone. The dialog makes the store for its own use and hands it to both panes, which send clicks
 * back to it. The store's state comes back through useStore and decides which panes appear and how
 * large the dialog is. Read and control failures share the one notice above the panes.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { CloseButton, Dialog, DialogContent, DialogTitle, EmptyState, Icon, Notice } from '../../ui/index.ts'
import { TaskDetail } from './task-detail.tsx'
import { TaskList } from './task-list.tsx'
import { TransferTasksStore } from './transfer-tasks-store.ts'
import './transfers.css'

interface CloudTransferTasksDialogProps {
  /** The newest task unless given. */
  initialTaskId?: string
  onClose: () => void
}

/** The account's uploads. Closing it stops none of them. */
export function CloudTransferTasksDialog({ initialTaskId, onClose }: CloudTransferTasksDialogProps) {
  const store = useOwnedStore(() => new TransferTasksStore({ desktop: window.desktop, initialTaskId }))
  const { tasks, taskId, taskOffset, itemsOpen, loaded, error } = useStore(store)
  // Undefined when the page that was read does not hold taskId; the empty state still waits for
  // loaded, so it does not flash up during a read.
  const task = tasks.find(({ id }) => id === taskId)
  // A lone task on the first page needs no list. On a later page the list stays even with one task
  // or none, because its pager is the way back.
  const hasList = tasks.length > 1 || taskOffset > 0
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="lg"
        className="vrd-transfers"
        aria-label="云盘传输任务"
        showCloseButton={false}
        data-wide={hasList || undefined}
        data-tall={hasList || itemsOpen || undefined}
      >
        <header className="vrd-bar">
          <Icon name="CloudUpload" tone="muted" />
          <DialogTitle>云盘传输</DialogTitle>
          <small>关闭面板后，传输继续进行</small>
          <span className="vrd-spacer" />
          <CloseButton label="关闭传输面板" onClick={onClose} />
        </header>
        {error && (
          <Notice role="alert" flush>
            {error}
          </Notice>
        )}
        <div className="vrd-split">
          {hasList && <TaskList store={store} />}
          {task && <TaskDetail store={store} task={task} />}
          {!task && loaded && (
            <EmptyState icon="CloudUpload" heading="暂无传输任务">
              <p>在云盘中选择文件或文件夹，即可开始上传。</p>
            </EmptyState>
          )}
        </div>
      </DialogContent>
    </Dialog>
  )
}
