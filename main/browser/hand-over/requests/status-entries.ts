import type { BrowserTabState, BrowserTaskState } from '../../../../common/browser/index.ts'
import type { BrowserTaskStatusEntry, TaskStatusEntry } from '../../../../common/workbench/index.ts'
import type { SessionManager } from '../../../sessions/index.ts'

type Sessions = Pick<SessionManager, 'browserTaskMetadata' | 'browserBlockers'>

/** The lease, unless it is idle or about another tab. Without a tab, whichever it is about. */
function leaseOn({ lease }: BrowserTaskState, tab: BrowserTabState | undefined) {
  return lease && lease.phase !== 'idle' && (!tab || lease.tabId === tab.id) ? lease : null
}

export function executionOn(state: BrowserTaskState, tab: BrowserTabState | undefined): string {
  return leaseOn(state, tab)?.executionTaskId ?? tab?.executionTaskId ?? state.taskId
}

/** One for each tab that an agent holds or has worked in, and one for a lease whose tab has been closed. */
export async function listStatusEntries(
  sessions: Sessions,
  accountKey: string,
  states: BrowserTaskState[],
  tasks: TaskStatusEntry[],
): Promise<BrowserTaskStatusEntry[]> {
  const readings = states.flatMap(state => {
    const isListed = tasks.some(({ taskId }) => taskId === state.taskId)
    const tabs: (BrowserTabState | undefined)[] = state.tabs.filter(
      tab => leaseOn(state, tab) || (isListed && tab.executionTaskId),
    )
    const hasLostItsTab = leaseOn(state, undefined) && !state.tabs.some(tab => leaseOn(state, tab))
    if (hasLostItsTab) tabs.push(undefined)
    return tabs.map(tab => readEntry(sessions, accountKey, state, tab))
  })
  // A task or a sub-agent that has gone meanwhile has no entry.
  return (await Promise.allSettled(readings)).flatMap(entry => (entry.status === 'fulfilled' ? entry.value : []))
}

async function readEntry(
  sessions: Sessions,
  accountKey: string,
  state: BrowserTaskState,
  tab: BrowserTabState | undefined,
): Promise<BrowserTaskStatusEntry> {
  const { taskId, ownerEpoch, lease: { epoch = 0, operationId = '' } = {} } = state
  const executionTaskId = executionOn(state, tab)
  const metadata = await sessions.browserTaskMetadata(accountKey, taskId, executionTaskId)
  const blockers = await sessions.browserBlockers(accountKey, taskId, executionTaskId)
  return {
    ...metadata,
    taskId,
    executionTaskId,
    ownerEpoch,
    epoch,
    operationId,
    blockers: tab ? blockers : { ...blockers, code: blockers.code ?? 'TAB_NOT_FOUND' },
    tabId: tab?.id ?? '',
    title: tab ? tab.title || '网页任务' : '执行网页已关闭',
    lease: leaseOn(state, tab),
  }
}
