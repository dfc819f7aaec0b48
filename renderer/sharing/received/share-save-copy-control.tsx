/*
 * Offers to save a copy of a share and shows how far that has come. The component owns a
 * SaveCopyStore for its place and title, draws the button from that store's state, and hands
 * clicks back to it. Saving stays disabled until the store has a revision, while it is busy, and
 * after the task is completed.
 */
import { isSettled, type ShareCopyTask } from '../../../common/sharing/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, CloseButton, Icon, InlineError } from '../../ui/index.ts'
import type { SharePlace } from './read-share.ts'
import { SaveCopyStore } from './save-copy-store.ts'

export function ShareSaveCopyControl({ place, title }: { place: SharePlace; title: string }) {
  const store = useOwnedStore(() => new SaveCopyStore(place, title))
  const { revision, task, busy, error } = useStore(store)
  const isDone = task?.status === 'completed'
  return (
    <div className="vrd-share-action">
      <Button variant="primary" disabled={busy || isDone || revision === undefined} onClick={() => store.save()}>
        <Icon name={isDone ? 'Check' : 'FolderPlus'} />
        {labelOf(task, busy)}
      </Button>
      {task && (
        <small role="status">{`${task.next} / ${task.total}${task.status === 'cancelled' ? ' · 已取消剩余' : ''}`}</small>
      )}
      {task && !isSettled(task) && <CloseButton label="取消剩余保存" onClick={() => store.cancelRest()} />}
      {error && <InlineError>{error}</InlineError>}
    </div>
  )
}

/**
 * Completion is tested before busy, so a finished task reads as saved either way. A cancelled task
 * gets the same label as no task.
 */
function labelOf(task: ShareCopyTask | undefined, busy: boolean): string {
  if (task?.status === 'completed') return '已保存'
  if (busy) return '正在保存'
  return task && task.status !== 'cancelled' ? '继续保存' : '保存到云盘'
}
