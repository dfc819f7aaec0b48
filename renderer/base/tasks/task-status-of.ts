import { normalizeSessionStatusInfo, type TaskStatusEntry } from '../../../common/workbench/index.ts'

/** A task's status in the form that a session has it. `stale`: the whole overview is out of date. */
export function taskStatusOf(task: TaskStatusEntry, stale: boolean) {
  const status = task.status === 'waiting' ? 'waiting_input' : task.status
  const info = normalizeSessionStatusInfo({ status, statusInfo: task.statusInfo })
  const unread = task.statusInfo?.unread ?? task.unread
  return { status, statusInfo: { ...info, unread, freshness: stale ? 'stale' : info.freshness } }
}
