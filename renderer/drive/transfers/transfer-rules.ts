/*
 * Decides from phase, counts and flags what the user may do with a task or an entry, and how far a
 * task has got. Both control functions list their offers in display order with a condition each,
 * and one helper keeps those that hold.
 */
import {
  type CloudTransferControl,
  type CloudTransferItem,
  type CloudTransferSummary,
  isRunningPhase,
} from '../../../common/drive/index.ts'

export interface OfferedControl {
  action: CloudTransferControl
  label: string
}

type Offer = [action: CloudTransferControl, label: string, isOffered: boolean]

/**
 * A partial task is not finished: it can still be resumed, retried or cancelled.
 */
const isFinished = ({ phase }: CloudTransferSummary) => phase === 'completed' || phase === 'cancelled'

/** Nothing happens to such a task until the user says so. */
export const waitsForUser = (task: CloudTransferSummary) => !isRunningPhase(task.phase) && !isFinished(task)

/** Rounded down to one decimal, so that only a task with nothing left shows 100. */
export function percentOf({ done, skipped, total }: CloudTransferSummary): number {
  // Flooring happens in tenths of a percent: 3 of 9 gives 333.3, then 333, then 33.3, and 9999 of
  // 10000 gives 99.9. An empty task gives 0 instead of dividing by zero.
  return total === 0 ? 0 : Math.min(100, Math.floor(((done + skipped) * 1000) / total) / 10)
}

export function taskControls(task: CloudTransferSummary): OfferedControl[] {
  return offered([
    ['pause', '暂停', isRunningPhase(task.phase)],
    ['resume', '继续', waitsForUser(task)],
    ['retry', '重试失败项', waitsForUser(task) && task.failed > 0],
    ['cancel', '取消任务', !isFinished(task)],
    ['cancel', '重试取消清理', task.phase === 'cancelled' && task.cleanupPending === true],
  ])
}

/**
 * Skipping is on offer for whatever entry gets past the first check; outside a conflict it is
 * labelled as removal.
 */
export function itemControls(task: CloudTransferSummary, item: CloudTransferItem): OfferedControl[] {
  if (!waitsForUser(task) || item.phase === 'completed' || item.phase === 'skipped') return []
  const inConflict = item.phase === 'conflict'
  return offered([
    ['merge', '合并文件夹', item.canMerge],
    ['version', '创建新版本', item.canVersion],
    ['keep-both', '保留两份', inConflict],
    ['reselect', '重新选择文件', item.kind === 'file' && item.phase === 'source-changed'],
    ['skip', inConflict ? '跳过' : '移除', true],
  ])
}

function offered(offers: Offer[]): OfferedControl[] {
  return offers.filter(([, , isOffered]) => isOffered).map(([action, label]) => ({ action, label }))
}
