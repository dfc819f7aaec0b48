/*
 * Checks which sessions are offered as quick entries, in what order, and which of them get a place
 * among the four shown. Tasks and pins are built in memory around a fixed `now`, so that ages come
 * out exact. The first tests go through `selectQuickEntries` alone, the last one also through
 * `pickQuickEntries`.
 */
import { expect, test } from 'vitest'
import type { TaskStatusEntry } from '../../../common/workbench/index.ts'
import { sessionStatusSignature } from '../../base/index.ts'
import { pickQuickEntries, selectQuickEntries } from './select-quick-entries.ts'

const now = 1_800_000_000_000
/**
 * `now` is in milliseconds but `updatedAt` of a task is in seconds, hence the division.
 */
const hoursAgo = (hours: number) => now / 1000 - hours * 3600

function aTask(taskId: string, fields: Partial<TaskStatusEntry> = {}): TaskStatusEntry {
  const lists = { reasons: [], matterIds: [], browserTasks: [] }
  const names = { taskId, title: taskId, projectId: 'p1', projectName: '肝脏' }
  return { ...names, ...lists, status: 'running', unread: false, updatedAt: hoursAgo(1), ...fields }
}

function select(tasks: TaskStatusEntry[], { pinned = [] as string[], stale = false, seen = {} } = {}) {
  // A pin uses its title as session id and shares project `p1` with the tasks, so pin `a` and task
  // `a` are the same session.
  const pins = pinned.map(title => ({
    target: { sessionId: title, projectId: 'p1' },
    title,
    projectName: '肝脏',
    location: '本地',
  }))
  return selectQuickEntries({ overview: { tasks }, stale, shortcuts: { version: 1, pins, seen }, now })
}

const titles = (entries: { title: string }[]) => entries.map(({ title }) => title).join(' ')

test.for<[string, Partial<TaskStatusEntry>, boolean, boolean]>([
  ['an old running task', { updatedAt: hoursAgo(30) }, false, true],
  ['the same while out of date', { updatedAt: hoursAgo(30) }, true, false],
  ['one without any time while out of date', { updatedAt: undefined }, true, true],
  ['an unread outcome', { status: 'completed', unread: true, updatedAt: hoursAgo(24) }, false, true],
  ['an unread outcome of the day before', { status: 'failed', unread: true, updatedAt: hoursAgo(25) }, false, false],
  ['an outcome that was read', { status: 'completed' }, false, false],
])('whether it is offered: %s', ([, fields, stale, offered]) => {
  // The limit of a day is inclusive: an outcome 24 hours old is still offered, one of 25 hours
  // isn't.
  expect(select([aTask('a', fields)], { stale })).toHaveLength(Number(offered))
  // A pinned session is listed even where it wouldn't be offered. `isTask` shows that the task has
  // replaced the pin's placeholder, which has false there.
  expect(select([aTask('a', fields)], { stale, pinned: ['a'] })).toMatchObject([{ isTask: true }])
})

test('an outdated status is offered until it has been seen, in whichever list', () => {
  const statusInfo = {
    kind: 'running',
    turnId: 't1',
    freshness: 'stale',
    hasRunningChildren: false,
    unread: false,
  } as const
  const offered = select([aTask('a', { statusInfo })])
  // The signature is taken with another `updatedAt` than the entry has. It must still match below,
  // so the time may not be part of it.
  const inWorkspace = offered.map(({ key, entry }) => [
    key,
    sessionStatusSignature({ ...entry, updatedAt: hoursAgo(0) }),
  ])
  const seen = Object.fromEntries(inWorkspace)
  expect(offered).toHaveLength(1)
  expect(select([aTask('a', { statusInfo })], { seen })).toEqual([])
  // Another turn gives another signature, so having seen the former one no longer hides the
  // session.
  expect(select([aTask('a', { statusInfo: { ...statusInfo, turnId: 't2' } })], { seen })).toHaveLength(1)
})

test('who waits comes first, then who runs, each with the latest first', () => {
  const done = aTask('done', { status: 'completed', unread: true })
  const tasks = [done, aTask('old', { updatedAt: hoursAgo(2) }), aTask('new'), aTask('waits', { status: 'waiting' })]
  // `done` and `pin` have the same rank. The pin comes last because its placeholder has an end
  // time of 0.
  expect(titles(select(tasks, { pinned: ['pin'] }))).toBe('waits new old done pin')
})

// In the second case each kind is due two places. The single pin leaves one free, which goes to
// `u3`. In the third the pins keep the order in which they were pinned, not that of their keys.
test.for([
  ['u1 u2 u3 u4 u5 u6', '', 'u1 u2 u3 u4', 'u5 u6'],
  ['u1 u2 u3 u4 u5', 'p1', 'u1 u2 p1 u3', 'u4 u5'],
  ['', 'p4 p3 p2 p1', 'p4 p3 p2 p1', ''],
])('tasks "%s" and pins "%s" share four places', ([tasks = '', pins = '', shown, remaining]) => {
  const words = (text: string) => text.split(' ').filter(Boolean)
  const picked = pickQuickEntries(
    select(
      words(tasks).map(id => aTask(id)),
      { pinned: words(pins) },
    ),
  )
  expect(titles(picked.shown)).toEqual(shown)
  expect(titles(picked.remaining)).toEqual(remaining)
})
