/*
 * Checks how task entries and browser entries are joined into one overview. Two builders supply
 * complete entries, so a test spells out only the fields it is about. By default the browser
 * belongs to task 'a' and is held by a human in turn 'turn', which is the case that makes a
 * running task wait.
 */
import { expect, test } from 'vitest'
import type { BrowserLease, BrowserTaskStatusEntry } from './browser-task.ts'
import { buildTaskOverview } from './build-task-overview.ts'
import type { SessionStatusInfo } from './session-status.ts'
import type { TaskStatusEntry } from './task-overview.ts'

const place = { projectId: 'p', projectName: '细胞' }

/**
 * The given fields come last and so replace the defaults, lists included.
 */
function aTask(taskId: string, given: Partial<TaskStatusEntry> = {}): TaskStatusEntry {
  const lists = { reasons: [], matterIds: [], browserTasks: [] }
  return { taskId, title: taskId, ...place, status: 'running', unread: false, ...lists, ...given }
}

function aBrowser(lease: Partial<BrowserLease> = {}): BrowserTaskStatusEntry {
  return {
    taskId: 'a',
    taskTitle: '查文献',
    ...place,
    executionTaskId: 'a',
    executionName: '主智能体',
    tabId: 'tab',
    title: '',
    ownerEpoch: 'owner',
    epoch: 1,
    operationId: 'op',
    blockers: { pending: [] },
    lease: { phase: 'human', tabId: 'tab', turnId: 'turn', cycleId: 'cycle', operationId: 'op', ...lease },
  }
}

test('tasks are ordered by urgency and id, and their attention is counted', () => {
  const { tasks, attention } = buildTaskOverview(
    'me',
    [
      aTask('done', { status: 'completed', attention: { id: '1', kind: 'completed' } }),
      aTask('b'),
      aTask('cut', { status: 'interrupted' }),
      aTask('a'),
      aTask('failed', { status: 'failed' }),
      aTask('waits', { status: 'waiting', attention: { id: '2', kind: 'waiting' } }),
    ],
    [],
  )
  // 'a' comes before 'b' although it was given later, because equal statuses are ordered by id.
  expect(tasks.map(({ taskId }) => taskId)).toEqual(['waits', 'failed', 'a', 'b', 'cut', 'done'])
  // The failed and the interrupted task carry no attention, so they count as zero: the attention
  // field is counted, not the status.
  expect(attention).toEqual({ total: 2, waiting: 1, completed: 1, failed: 0, interrupted: 0 })
})

// Each row changes the session's status or the lease, and an empty list of reasons means that the
// task doesn't wait.
test.each<[string, Partial<SessionStatusInfo>, Partial<BrowserLease>, string[]]>([
  ['a human holds it', {}, {}, ['网页需要人工处理']],
  ['it could not be handed back', {}, { phase: 'resuming', error: 'LOST' }, ['网页恢复需要处理']],
  ['the agent holds it', {}, { phase: 'agent' }, []],
  ['the turn has ended', { kind: 'completed' }, {}, []],
  ['an earlier turn left it', { turnId: 'later' }, {}, []],
  ['a child of an ended turn needs it', { kind: 'completed', hasRunningChildren: true }, {}, ['网页需要人工处理']],
])('whether a task waits for its browser when %s', (_, info, lease, reasons) => {
  const known = { turnId: 'turn', freshness: 'confirmed', hasRunningChildren: false, unread: false } as const
  // The id 'browser:old' must vanish in every row, even where no new one takes its place.
  const given = aTask('a', { statusInfo: { kind: 'running', ...known, ...info }, matterIds: ['browser:old'] })
  const before = structuredClone(given)
  // The same browser is passed twice to show that its reason is listed once.
  const [task] = buildTaskOverview('me', [given], [aBrowser(lease), aBrowser(lease)]).tasks
  const waits = reasons.length > 0
  expect(task).toMatchObject({ reasons, status: waits ? 'waiting' : 'running' })
  // The error is part of the id, so 'LOST' gives 'a:tab:cycle:op:LOST' and a lease without an
  // error ends in a bare colon.
  expect(task?.matterIds[0]).toBe(waits ? `a:tab:cycle:op:${lease.error ?? ''}` : undefined)
  // The copy made beforehand shows that joining leaves the caller's entry untouched.
  expect(given).toEqual(before)
})

test('a task that only the browser knows of is added', () => {
  // With the phase agent nobody is waited for, so the new task is running and takes its title from
  // taskTitle.
  const { tasks } = buildTaskOverview('me', [], [aBrowser({ phase: 'agent' })])
  expect(tasks).toMatchObject([{ title: '查文献', status: 'running', browserTasks: [{ tabId: 'tab' }] }])
})
