/*
 * Checks how stored plans are read, summarized and found to be due. Raw records first go through
 * the strict and the lenient reading, then through the workspace reading, which has to survive
 * damaged entries. Summaries are built from plans that were read the same way, while the due times
 * are tried on the fixture's plan.
 */
import { expect, test } from 'vitest'
import {
  type LocalPlan,
  normalizePlansWorkspace,
  normalizeScheduledPlan,
  planOccurrence,
  sanitizeLocalPlan,
  summarizePlan,
} from './index.ts'
import { aLocalPlan } from './plans.fixture.ts'

const aResult = (index: number) => ({ id: `result-${index}`, runId: 'run', summary: '好', reportedAt: 'then' })
/**
 * A non-empty id and a title of type string are all that a record needs to count as a plan, so
 * each case states only the fields it is about.
 */
const stored = (fields: object) => ({ id: 'plan-1', title: '', ...fields })

// `toMatchObject` compares just the listed fields. Numbers are pulled into range (0 becomes 1,
// 5000 becomes 1440), but the string '30' isn't converted and gives the default of 60.
test.each<[object, object]>([
  [
    { duration: 0, intervalMinutes: 0.5 },
    { duration: 1, intervalMinutes: 1 },
  ],
  [
    { duration: 5000, runCount: -1 },
    { duration: 1440, runCount: 0 },
  ],
  [{ duration: '30' }, { duration: 60 }],
  [{ target: 'continue' }, { sessionTarget: 'existing', target: 'continue' }],
  [{ resultRequired: true }, { type: 'human', resultRequired: false }],
  [{ type: 'agent' }, { resultRequired: true }],
  [
    { date: ' 2024-02-29 ', time: '9:30' },
    { date: '2024-02-29', time: null },
  ],
  [
    {
      associations: [
        { id: 'a', label: 'b', ref: 'c', kind: 'folder', role: 'owner' },
        { id: 'a', label: 'b' },
      ],
    },
    { associations: [{ kind: 'local-file', role: 'context' }] },
  ],
  [
    { latestResult: { ...aResult(1), status: 'done', reportedBy: 'scheduler' } },
    { latestResult: { status: 'missing', reportedBy: 'system' } },
  ],
])('a stored plan with %j reads as %j', (fields, expected) => {
  expect(sanitizeLocalPlan(stored(fields))).toMatchObject(expected)
})

test('the scheduler keeps what the service would drop', () => {
  // 2023 has no 29 February and no day has a 24:00, yet both fit the bare shapes that the lenient
  // reading checks.
  const plan = stored({ date: '2023-02-29', time: '24:00', predicate: 'file', source: ' ' })
  expect(sanitizeLocalPlan(plan)).toMatchObject({ date: null, time: null, predicate: undefined, source: undefined })
  expect(normalizeScheduledPlan(plan)).toMatchObject({ ...plan, predicate: 'artifact', target: undefined })
})

test('a damaged workspace keeps its readable plans and its other members', () => {
  // The first three are dropped for having no fields, an empty id and a title that isn't a string.
  const plans = [null, { id: '', title: '' }, { id: 'x', title: 5 }, stored({})]
  const workspace = normalizePlansWorkspace({ plans, storageRevision: 1.5, later: true })
  expect(workspace).toMatchObject({ schemaVersion: 1, storageRevision: 0, later: true, plans: [{ id: 'plan-1' }] })
})

test('a summary has the newest results and none of their details', () => {
  // Reading keeps 50 to 149 of these, and the summary the last ten of those, so its first is
  // `result-140`.
  const executionHistory = Array.from({ length: 150 }, (_, index) => ({
    ...aResult(index),
    detail: '私密',
    metrics: { a: '私密', b: [1] },
  }))
  const plan = sanitizeLocalPlan(stored({ executionHistory, logs: ['私密'], lastRunSessionId: 'last' })) as LocalPlan
  expect(plan.executionHistory).toHaveLength(100)
  const summary = summarizePlan(plan)
  expect(summary.sessionId).toBe('last')
  expect(summary.recentResults[0]).toMatchObject({ id: 'result-140', metricKeys: ['a'] })
  expect(JSON.stringify(summary)).not.toContain('私密')
})

// The plan starts on Monday 3 March at 09:00. A point plan is due up to and including 15 minutes
// later. The window from 22:00 would last until 01:00, but at 00:30 only the new day is examined,
// and its 22:00 is still ahead.
test.each<[Partial<LocalPlan>, string, boolean]>([
  [{}, '2025-03-04T08:59:59', false],
  [{}, '2025-03-04T09:15:00', true],
  [{}, '2025-03-04T09:15:01', false],
  [{}, '2025-03-02T09:00:00', false],
  [{ repeat: 'once' }, '2025-03-04T09:00:00', false],
  [{ repeat: 'weekly' }, '2025-03-10T09:00:00', true],
  [{ repeat: 'weekly' }, '2025-03-11T09:00:00', false],
  [{ repeat: 'workdays' }, '2025-03-07T09:00:00', true],
  [{ repeat: 'workdays' }, '2025-03-09T09:00:00', false],
  [{ trigger: 'event' }, '2025-03-04T09:00:00', false],
  [{ scheduleMode: 'window' }, '2025-03-04T23:00:00', true],
  [{ scheduleMode: 'window', time: '22:00', duration: 180 }, '2025-03-05T00:30:00', false],
])('a plan with %j is due at %s: %s', (fields, time, due) => {
  // A date and time without an offset is parsed as local time, so the cases hold in every zone.
  expect(planOccurrence(aLocalPlan(fields), Date.parse(time)) !== null).toBe(due)
})
