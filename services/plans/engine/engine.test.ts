/*
 * Runs plans through the whole service with a fake computer and a clock that the tests set.
 * `aPlanner` supplies both; a test creates plans, moves the clock, claims operations as the
 * computer would, reports back, and then reads the state of the runs. Most expectations join a
 * run's state and its reason in one string. Steps depend on each other within a test, since time
 * and the computer's reports carry over from line to line.
 */
import { assert, expect, test } from 'vitest'
import type { ConfigFields } from '../../../common/plans/plans.fixture.ts'
import type { PlanConfig } from '../config/plan-config.ts'
import { aPlanner } from '../planner.fixture.ts'

/** A plan whose run of nine o'clock has reached its computer. */
async function aSentRun(fields?: ConfigFields) {
  const planner = await aPlanner()
  const id = await planner.create(fields)
  // Shows that nothing goes out a minute early.
  expect(await planner.claimAt('08:59')).toBeUndefined()
  const operation = await planner.claimAt('09:00')
  assert(operation)
  const stateOfRun = async () => {
    const { state, reason = '' } = await planner.latestRun(id)
    // A run without a reason would leave a space at the end, hence the trim.
    return `${state} ${reason}`.trim()
  }
  return { ...planner, id, operation, stateOfRun, runId: operation.plan_context.execution_id }
}

test('a run is one operation until its receipt, also over a restart, and its result ends a plan for one time', async () => {
  // The reference is long on purpose: nine of these are too much for the text of an operation.
  const association = { id: '', kind: 'local-file', role: 'input', label: '日志', ref: 'x'.repeat(2000) } as const
  const fields = { schedule: { repeat: 'once' }, associations: Array(9).fill(association) } as const
  const { services, host, id, runId, operation, claimAt, call, stateOfRun } = await aSentRun(fields)
  // Of the nine associations exactly five are listed, as a blank line must follow the fifth. The
  // last line names both the plan and the run.
  expect(operation.text).toMatch(new RegExp(`^汇总日志\n\n关联资源：(\n- 输入资料.*){5}\n\n.*${id}.*${runId}`))
  await services.stop()
  await services.resume()
  // No receipt has come yet, so the same operation is handed out again, unchanged, after the
  // restart.
  expect(await claimAt()).toEqual(operation)
  host.acknowledge(operation, 'applied', { session_id: 'own' })
  host.report(operation, 'waiting_input')
  expect(await stateOfRun()).toBe('waiting_input')
  host.report(operation, 'success', { summary: '一切正常' })
  expect(await call(`GET plans/${id}`)).toMatchObject({
    config: { status: 'done' },
    latest_run: { state: 'success', session_id: 'own', latest_result: { summary: '一切正常' } },
  })
})

test('a run waits for its computer and its session, and expires; what was missed is not made up', async () => {
  const { services, host, create, goTo, claimAt, occurrences } = await aPlanner()
  const id = await create({ session_policy: { mode: 'existing', session_id: 'own' } })
  goTo('09:00')
  // The computer isn't ready yet, and that is checked before the session is.
  expect(await occurrences(id)).toEqual(['waiting_target PLAN_COMPUTER_OFFLINE'])
  host.publish('sessions', { id: 'own', status: 'running' })
  expect(await claimAt('09:10')).toBeUndefined()
  expect(await occurrences(id)).toEqual(['waiting_target PLAN_SESSION_BUSY'])
  await services.stop()
  // Two days on, and 14 minutes after nine: still early enough for that day's run. Another test
  // shows that 09:16 is too late.
  goTo('2030-01-09T09:14Z')
  await services.resume()
  host.publish('sessions', { id: 'own', status: 'idle' })
  expect(await claimAt()).toMatchObject({ session_id: 'own' })
  // The runs of the 7th and 8th are kept as expired; only the one of the 9th is sent.
  expect(await occurrences(id)).toEqual([...Array(2).fill('expired PLAN_TRIGGER_EXPIRED'), 'dispatching'])
})

test('a plan knows its session also after the first message, which gave that another id', async () => {
  const { host, create, edit, claimAt } = await aPlanner()
  host.publish('sessions', { id: 'draft:1', title: '新会话', project_id: 'lab', status: 'idle' })
  // The plan keeps this id throughout. The computer soon knows the session as `thread` and lists
  // the old id among its former ones.
  const fields = { session_policy: { mode: 'existing', session_id: 'draft:1' } } as const
  const id = await create(fields)
  host.forget('sessions')
  host.publish('sessions', { id: 'thread', former_ids: ['draft:1'], project_id: 'lab', status: 'idle' })
  // An edit checks the session anew, and must still accept the old id.
  expect(await edit(id, { ...fields, note: '汇总周报' })).toBe('200')
  // The operation carries the session's present id, not the one in the plan.
  expect(await claimAt('09:00')).toMatchObject({ session_id: 'thread' })
})

test('a window goes on in one session, and skips a time while its last run is open', async () => {
  // The end is left out, so the times are 09:00, 09:05 and 09:10, but not 09:15.
  const window = { mode: 'window', repeat: 'once', end_date: '2030-01-07', end_time: '09:15' } as const
  const { host, id, operation, claimAt, occurrences } = await aSentRun({ schedule: window })
  host.acknowledge(operation)
  // The first run is still open, so this time is skipped rather than queued.
  expect(await claimAt('09:05')).toBeUndefined()
  host.report(operation, 'success')
  // The third run goes on in the session of the first.
  expect(await claimAt('09:10')).toMatchObject({ session_id: 'own' })
  expect(await occurrences(id)).toEqual(['success', 'skipped PLAN_PREVIOUS_RUN_ACTIVE', 'dispatching'])
})

test.each([
  ['cancelled', 'cancelled PLAN_CANCELLED'],
  ['late', 'expired PLAN_TRIGGER_EXPIRED'],
])('a run that is %s on its way is only asked about', async (cause, state) => {
  const { host, runId, operation, call, claimAt, goTo, stateOfRun } = await aSentRun()
  if (cause === 'late') goTo('09:16')
  else await call(`POST runs/${runId}/cancel`, {})
  await stateOfRun()
  // The computer had already claimed the operation, so it can't be withdrawn. It comes again with
  // a flag that asks for the receipt alone.
  expect(await claimAt()).toEqual({ ...operation, plan_reconcile_only: true })
  host.acknowledge(operation, 'rejected', { code: 'PLAN_CANCELLED_BEFORE_DISPATCH' })
  // The receipt is the same in both rows; what was decided before it arrived makes the difference
  // between cancelled and expired.
  expect(await stateOfRun()).toBe(state)
})

test('a running run is cancelled by stopping its turn; a pause drops only what was not sent', async () => {
  const { host, id, runId, operation, call, act, runNow, claimAt, goTo, stateOfRun } = await aSentRun()
  host.acknowledge(operation)
  host.report(operation, 'running')
  // A plan has one open run at a time, also when started by hand.
  expect(await runNow(id)).toBe('409 PLAN_RUN_ACTIVE')
  expect(await act(id, 'pause')).toBe('200')
  // The pause leaves this run alone, since it has reached the computer.
  expect(await stateOfRun()).toBe('running')
  await call(`POST runs/${runId}/cancel`, {})
  // The turn id comes from the report above; `stop` sends nothing until it has one.
  expect(await claimAt()).toMatchObject({ kind: 'session.stop', session_id: 'own', turn_id: `turn-${runId}` })
  // Asking for a stop isn't the end: the run stays in this state until the computer reports it as
  // cancelled.
  expect(await stateOfRun()).toBe('cancelling PLAN_STOP_REQUESTED')
  host.report(operation, 'cancelled')
  goTo('10:00')
  expect(await act(id, 'activate')).toBe('200')
  expect(await runNow(id)).toBe('200')
  // No claim comes between the start by hand and this pause, so here the run is dropped.
  expect(await act(id, 'pause')).toBe('200')
  expect(await stateOfRun()).toBe('cancelled PLAN_PAUSED')
})

test.each(['a new catalogue', 'a catalogue that stays as it is'])(
  'an uncertain run fails when %s lacks it',
  async how => {
    const { host, operation, claimAt, stateOfRun } = await aSentRun()
    // The computer can't say whether it carried out the operation, so the run is neither repeated
    // nor failed at once.
    host.acknowledge(operation, 'uncertain')
    expect(await stateOfRun()).toBe('reconciling PLAN_EXECUTION_UNCONFIRMED')
    // Either the computer publishes a list of runs without this one, or it claims again without
    // sending a new list. Both settle that it doesn't know the run.
    if (how === 'a new catalogue') host.publish('plan_runs')
    else expect(await claimAt('09:01')).toBeUndefined()
    expect(await stateOfRun()).toBe('failed PLAN_EXECUTION_UNCONFIRMED')
  },
)

test.each([
  [undefined, 'success', '晚到的结果'],
  ['我的更正', 'partial', '我的更正'],
])(
  'a silent run fails after both limits, and a late report leaves a correction alone: %s',
  async (typed, state, summary) => {
    const { host, id, runId, operation, outcome, goTo, stateOfRun, latestRun } = await aSentRun()
    // The first row has no summary and never sends this as it stands; it serves for the last check
    // alone.
    const correction = { expected_revision: 0, status: 'partial', summary: typed, detail: '', artifacts: [] }
    host.acknowledge(operation)
    host.report(operation, 'running')
    // Past the time to wait and the hour to run the run is still open, and 45 seconds later it has
    // failed: giving up takes a little longer than the limits themselves.
    goTo('10:16')
    expect(await stateOfRun()).toBe('running')
    goTo('2030-01-07T10:16:45Z')
    expect(await stateOfRun()).toBe('failed PLAN_EXECUTION_UNCONFIRMED')
    if (typed) expect(await outcome(`POST runs/${runId}/results`, correction)).toBe('200')
    // The run was already given up. Its late report still counts, unless a person has entered a
    // result meanwhile.
    host.report(operation, 'success', { summary: '晚到的结果' })
    expect(await latestRun(id)).toMatchObject({ state, latest_result: { summary } })
    // Revision 0 is outdated in both rows: in one the late report has stored a result, in the
    // other the correction has.
    expect(await outcome(`POST runs/${runId}/results`, { ...correction, summary: '旧的' })).toBe(
      '409 PLAN_RESULT_CONFLICT',
    )
  },
)

test('a file triggers a plan once: not from before it, another session, a failed turn or its own run', async () => {
  const { services, host, create, now, claimAt, occurrences } = await aPlanner()
  const artifacts = ['out/a.csv']
  // This turn ended a second before the plan was made and must not set it off, though its file
  // fits.
  host.endTurn('before', now() - 1000, { artifacts })
  // The leading `./` is deliberate: the turns report `out/a.csv`, and both must count as the same
  // file.
  const condition = { predicate: 'artifact', source: host.place, session_id: 'other', path: './out/a.csv' } as const
  const id = await create({ schedule: { trigger: 'event', condition } })
  // This turn and the next two each miss one thing: the session, the success or the file.
  host.endTurn('elsewhere', now(), { artifacts, session_id: 'own' })
  host.endTurn('failed', now(), { artifacts, status: 'failed' })
  host.endTurn('another file', now(), { artifacts: ['b.csv'] })
  expect(await claimAt()).toBeUndefined()
  host.endTurn('wanted', now(), { artifacts })
  const operation = await claimAt()
  assert(operation)
  host.report(operation, 'success', { turn_id: 'of the run' })
  // The run's own turn writes the awaited file as well. If that counted, the plan would set itself
  // off without end.
  host.endTurn('of the run', now(), { artifacts })
  await services.stop()
  // After a restart the same turns are still there, and none may count a second time.
  await services.resume()
  expect(await occurrences(id)).toEqual(['success'])
})

test('with both, the condition counts only in the minutes after the time', async () => {
  const { create, act, goTo, occurrences } = await aPlanner()
  const condition = { predicate: 'confirmed', source: null, session_id: null, path: null } as const
  const id = await create({ schedule: { trigger: 'both', condition } })
  // Nine o'clock hasn't come yet, so there is nothing to confirm.
  expect(await act(id, 'confirm')).toBe('409 PLAN_NOT_DUE')
  goTo('09:01')
  // The time has come, but the run waits for the confirmation before it goes to the computer.
  expect(await occurrences(id)).toEqual(['pending'])
  goTo('2030-01-08T09:14Z')
  expect(await act(id, 'confirm')).toBe('200')
  // The confirmation counts for the second day alone. The first had expired by then for want of
  // one.
  expect(await occurrences(id)).toEqual(['expired PLAN_CONDITION_NOT_MET', 'waiting_target PLAN_COMPUTER_OFFLINE'])
})

test.each([
  ['07:50', 'dispatching'],
  ['07:40', 'expired PLAN_TRIGGER_EXPIRED'],
])('an only time, %s, that is past at the activation is taken once: %s', async (local_time, state) => {
  const { create, act, claimAt, occurrences } = await aPlanner()
  const id = await create({ schedule: { repeat: 'once', local_time } })
  await claimAt()
  await act(id, 'pause')
  await act(id, 'activate')
  // One entry shows that activating again doesn't take the same time twice.
  expect(await occurrences(id)).toEqual([state])
})

test('a to-do keeps its time when that has passed, until it is ticked off', async () => {
  const { create, act, call } = await aPlanner()
  const id = await create({ type: 'human', schedule: { repeat: 'once', local_time: '07:00' } })
  // The API gives seconds, `Date.parse` milliseconds.
  expect((await call(`GET plans/${id}`)).next_due_at).toBe(Date.parse('2030-01-07T07:00Z') / 1000)
  await act(id, 'complete')
  expect((await call(`GET plans/${id}`)).next_due_at).toBeUndefined()
})

test('a to-do comes round without a run, and is ticked off', async () => {
  const { create, act, claimAt, occurrences } = await aPlanner()
  // A to-do needs no computer: `checkConfig` asks for a place only of active agent plans.
  const todo = await create({ type: 'human', execution_target: null })
  expect(await claimAt('09:00')).toBeUndefined()
  expect(await occurrences(todo)).toEqual(['pending'])
  await act(todo, 'complete')
  expect(await occurrences(todo)).toEqual(['done'])
})

test('a run fails when its project is gone, and an account has at most a hundred open ones', async () => {
  const { services, host, create, agentConfig, runNow, goTo, claimAt, occurrences } = await aPlanner()
  const first = await create()
  const last = await create({ schedule: { local_time: '09:01' } })
  // Adds 99 plans, which together with `first` make a hundred runs due at nine. `last` comes a
  // minute later and finds the queue full.
  for (let count = 1; count < 100; count++)
    services.office.planner.plans.add(services.trial.id, agentConfig() as PlanConfig)
  goTo('09:01')
  expect(await occurrences(last)).toEqual(['skipped PLAN_QUEUE_LIMIT'])
  expect(await runNow(last)).toBe('409 PLAN_QUEUE_LIMIT')
  // An archived project counts as gone, as `hasProject` passes over it.
  host.publish('projects', { id: 'lab', archived: true })
  // The project is checked only once the computer is ready, so the failure shows after this claim.
  await claimAt()
  expect(await occurrences(first)).toEqual(['failed PLAN_PROJECT_UNAVAILABLE'])
})
