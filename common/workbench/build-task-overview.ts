/*
 * Merges browser entries into the task entries by task id, then sorts the tasks by urgency and
 * counts their attention. Each browser is folded into the result of the one before, so several
 * browsers of one task add up. A browser whose lease holds its task up turns the task to waiting,
 * and this has to happen before sorting, since the order depends on the final status.
 */
import { type BrowserLease, type BrowserTaskStatusEntry, isWaitingForHuman } from './browser-task.ts'
import { isSettledStatus, normalizeSessionStatusInfo } from './session-status.ts'
import { type AttentionCounts, emptyTaskOverview, type TaskOverview, type TaskStatusEntry } from './task-overview.ts'

/**
 * The most urgent comes first. A status missing here would get index -1 and sort before waiting.
 */
const statusOrder: TaskStatusEntry['status'][] = ['waiting', 'failed', 'running', 'interrupted', 'completed']

export const browserWaitingReason = '网页需要人工处理'

/** Joins what the sessions and the browser know. The given entries are left as they are. */
export function buildTaskOverview(
  identity: string,
  entries: readonly TaskStatusEntry[],
  browsers: BrowserTaskStatusEntry[],
): TaskOverview {
  const byId = new Map(entries.map(task => [task.taskId, task]))
  for (const browser of browsers) {
    // A task that only the browser knows is created from the browser entry first, then joined like
    // the others.
    byId.set(browser.taskId, withBrowser(byId.get(browser.taskId) ?? taskOf(browser), browser))
  }
  // Tasks without a browser are still the caller's objects here, so the lists are copied before
  // they are handed out.
  const tasks = Array.from(byId.values(), withOwnLists).sort(byUrgency)
  return { identity, tasks, browsers, attention: countAttention(tasks) }
}

export function countAttention(tasks: readonly TaskStatusEntry[]): AttentionCounts {
  // The counters are raised in place, so emptyTaskOverview must hand out a new object at each
  // call.
  const counts = emptyTaskOverview().attention
  for (const { kind } of tasks.flatMap(({ attention }) => attention ?? [])) {
    counts[kind]++
    counts.total++
  }
  return counts
}

function taskOf({ taskId, taskTitle: title, projectId, projectName, lease }: BrowserTaskStatusEntry): TaskStatusEntry {
  const status = isWaitingForHuman(lease) ? 'waiting' : 'running'
  return { taskId, title, projectId, projectName, status, unread: false, reasons: [], matterIds: [], browserTasks: [] }
}

function withBrowser(task: TaskStatusEntry, browser: BrowserTaskStatusEntry): TaskStatusEntry {
  const { lease, executionTaskId, tabId } = browser
  // Ids that start with 'browser:' are dropped even when the lease holds nothing up. The ids built
  // below start with the executing task's id instead.
  const matterIds = task.matterIds.filter(id => !id.startsWith('browser:'))
  const joined = { ...task, matterIds, browserTasks: [...task.browserTasks, browser] }
  // The task is judged as it was before this browser was joined.
  if (!lease || !holdsUp(lease, task)) return joined
  return {
    ...joined,
    status: 'waiting',
    ...(task.statusInfo && { statusInfo: { ...task.statusInfo, kind: 'waiting', waitingReason: 'browser' } }),
    reasons: [...task.reasons, lease.error ? '网页恢复需要处理' : browserWaitingReason],
    matterIds: [...matterIds, [executionTaskId, tabId, lease.cycleId, lease.operationId, lease.error ?? ''].join(':')],
  }
}

/** A lease that an ended or an earlier turn left behind keeps nobody waiting. */
function holdsUp(lease: BrowserLease, task: TaskStatusEntry): boolean {
  if (!isWaitingForHuman(lease)) return false
  const { kind, turnId, hasRunningChildren } = normalizeSessionStatusInfo(task)
  // Running children may still need the browser, so they count even when the task's own turn has
  // ended.
  if (hasRunningChildren) return true
  // Turn ids rule a lease out only when both are known and differ. If either is missing, the lease
  // still counts.
  return !isSettledStatus(kind) && (!turnId || !lease.turnId || turnId === lease.turnId)
}

/**
 * Two browsers of one task can give the same reason, which the set reduces to one in its first
 * position.
 */
function withOwnLists(task: TaskStatusEntry): TaskStatusEntry {
  const { reasons, matterIds, browserTasks } = task
  return { ...task, reasons: [...new Set(reasons)], matterIds: [...matterIds], browserTasks: [...browserTasks] }
}

/**
 * Equal statuses give 0, and the id decides. Ids are unique here because the tasks come from a
 * map, so two tasks never tie.
 */
function byUrgency(a: TaskStatusEntry, b: TaskStatusEntry): number {
  return statusOrder.indexOf(a.status) - statusOrder.indexOf(b.status) || (a.taskId < b.taskId ? -1 : 1)
}
