/*
 * Checks which list of the status panel a session or task lands in, and the label its computer
 * gets. `listed` boils the aggregated result down to titles, so that each expectation can be read
 * as words. Quota texts are tested at the end.
 */
import { expect, test } from 'vitest'
import type { TaskStatusEntry } from '../../../common/workbench/index.ts'
import { reconcileCloudReadMarks } from '../../base/sessions/cloud-read-marks.ts'
import type { CloudWorkspace } from '../client/index.ts'
import { aCloudProject, aCloudSession, aComputer, aWorkspace } from '../cloud.fixture.ts'
import { aggregateRunningStatus } from './running-status.ts'
import { quotaTimeText } from './status-texts.ts'

/**
 * Id, title and status are the same word, so a title in an expectation names the status of its
 * session.
 */
const sessions = ['running', 'waiting_input', 'completed', 'failed', 'interrupted', 'idle'].map(status =>
  aCloudSession({ id: status, title: status, status }),
)

function listed(workspaces: CloudWorkspace[], tasks: TaskStatusEntry[] = [], localStale = false) {
  // The read marks are made from a plain workspace with the same sessions, whatever the case under
  // test changes, and from no earlier records.
  const marks = { loaded: true, records: reconcileCloudReadMarks({}, [aWorkspace({ sessions })]) }
  const picture = { computers: workspaces.map(({ computer }) => computer), workspaces }
  const {
    machines,
    readyComputers: _,
    ...lists
  } = aggregateRunningStatus({ overview: { tasks }, localStale, picture, marks })
  // The rest object must hold nothing but lists of entries, which is why `machines` and
  // `readyComputers` are taken out above.
  const titles = Object.entries(lists).map(([name, entries]) => [name, entries.map(({ title }) => title).join(' ')])
  // Empty lists are dropped. As `toEqual` allows no extra keys, a list that an expectation doesn't
  // name is thereby proved empty.
  return { ...Object.fromEntries(titles.filter(([, text]) => text)), labels: machines.map(({ label }) => label) }
}

// The idle session is expected nowhere. Out of date, the running, waiting and failed ones fall
// back to `recent`, but the completed one stays unread. A stopped computer has no label, and
// archiving the project hides its sessions but not the computer.
test.for<[string, Partial<CloudWorkspace>, object]>([
  [
    'ready',
    {},
    {
      running: 'running',
      attention: 'waiting_input failed',
      completedUnread: 'completed',
      recent: 'interrupted',
      labels: ['1 个会话执行中'],
    },
  ],
  [
    'out of date',
    { statusFreshness: 'stale' },
    { completedUnread: 'completed', recent: 'running waiting_input failed interrupted', labels: ['会话状态待更新'] },
  ],
  ['stopped', { computer: aComputer({ state: 'stopped' }) }, { completedUnread: 'completed', labels: [] }],
  ['without open projects', { projects: [aCloudProject({ archived: true })] }, { labels: ['空闲'] }],
])('the sessions of a computer that is %s', ([, facts, expected]) => {
  expect(listed([aWorkspace({ sessions, ...facts })])).toEqual(expected)
})

test('a local task is listed until its outcome is read, and as unknown while the overview is out of date', () => {
  const aTask = (status: TaskStatusEntry['status'], unread: boolean) => {
    const facts = { projectId: 'p', projectName: '', reasons: [], matterIds: [], browserTasks: [] }
    return { ...facts, taskId: status, title: status, status, unread }
  }
  // The completed task is already read, so it is missing at first. Once the overview is stale, all
  // three go to `recent`, in their given order.
  const tasks = [aTask('waiting', false), aTask('completed', false), aTask('interrupted', true)]
  expect(listed([], tasks)).toEqual({ attention: 'waiting', recent: 'interrupted', labels: [] })
  expect(listed([], tasks, true)).toEqual({ recent: 'waiting completed interrupted', labels: [] })
})

// The values sit at the edges: 59 is just short of a minute, 3600 leaves out the zero minutes, and
// 3660 is 3600 + 60, an hour and a minute.
test.for([
  [undefined, '额度同步中'],
  [59, '不足 1 分钟'],
  [600, '10 分钟'],
  [3600, '1 小时'],
  [3660, '1 小时 1 分钟'],
] as const)('a quota of %s seconds reads %s', ([seconds, text]) => {
  expect(quotaTimeText(seconds)).toBe(text)
})
