import { type ComposerQueue, isQueueItemLocked, pauseReasons } from '../../../common/workbench/index.ts'

export const undoMs = 15_000

/** Makes every item that hasn't left follow the queue's permission. Returns whether anything changed. */
export function restampPermission(queue: ComposerQueue): boolean {
  const items = queue.removed ? [...queue.items, queue.removed.item] : queue.items
  const behind = items.filter(item => !isQueueItemLocked(item) && item.permissionRevision !== queue.permissionRevision)
  for (const item of behind) item.permissionRevision = queue.permissionRevision
  const hasObsoletePause = queue.paused === pauseReasons.permissionChanged
  if (hasObsoletePause) queue.paused = null
  return behind.length > 0 || hasObsoletePause
}

export function repairQueueAfterRestart(queue: ComposerQueue): void {
  restampPermission(queue)
  if (queue.items.length > 0 && queue.paused !== pauseReasons.byUser) queue.paused = pauseReasons.restarted
  for (const item of queue.items.filter(({ status }) => status === 'sending')) {
    const neverLeft = item.submission?.phase === 'preparing'
    item.status = neverLeft ? 'failed' : 'uncertain'
    item.error = neverLeft ? '连接准备未完成，消息尚未发送，内容已保留。' : '上次消息接收状态暂未确认，内容已保留。'
  }
}

/** Returns whether there was a removed item whose time for an undo is over. */
export function dropExpiredRemoval(queue: ComposerQueue, now: number): boolean {
  if (!queue.removed) return false
  const leftMs = queue.removed.expires - now
  // More than there ever was: the clock was set back, and would keep the session from changing its model till then.
  if (leftMs > 0 && leftMs <= undoMs) return false
  delete queue.removed
  return true
}
