/*
 * Checks the local scheduler through its visible effects: which runs it starts or stops, and what
 * it records on the plans. `someLocalPlans` supplies the world, in which tests move the clock with
 * `tickAt`, end turns with `endTurn` and begin a new process with `restart`. Most runs start at
 * 09:00, and their recorded end depends on how the turn ended and whether the agent reported.
 */
import { symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aLocalPlan } from '../../../common/plans/plans.fixture.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { someLocalPlans } from '../local-plans.fixture.ts'

test.each([
  [{}, 'completed', { lastRunStatus: 'waiting_result', status: 'active' }],
  [{ resultRequired: false }, 'completed', { lastRunStatus: 'success', status: 'done' }],
  [{}, 'interrupted', { lastRunStatus: 'failed', status: 'active' }],
] as const)(
  'a plan with %o runs once, and its %s turn is recorded after a restart',
  async (fields, status, outcome) => {
    const { tickAt, restart, endTurn, started, plan } = await someLocalPlans([
      aLocalPlan({ repeat: 'once', ...fields }),
    ])
    // One tick before the time, one at it and one after must give a single start. The restart that
    // follows shows that the run is found again from the store.
    for (const time of ['08:59', '09:00', '09:01']) await tickAt(time)
    await restart()
    await endTurn('session-1', { status })
    expect(started).toHaveLength(1)
    expect(await plan()).toMatchObject({ ...outcome, runCount: 1, executionHistory: [{ reportedBy: 'system' }] })
  },
)

test('a run in whose middle the last process ended is closed at the next start', async () => {
  const running = { lastRunStatus: 'running', lastRunAt: '2025-03-03T00:00:00.000Z' } as const
  const { world, restart, tickAt, plan } = await someLocalPlans([
    aLocalPlan({ repeat: 'once', activeExecutionId: 'cut off', lastRunSessionId: 'draft:old', ...running }),
    aLocalPlan({ id: 'sessionless', activeExecutionId: 'never sent', ...running }),
  ])
  // This turn began five seconds after the recorded start of the run and was interrupted, so the
  // first plan ends as failed. The second has no session id and is closed as a failed start.
  const turnTimings = { turn: { status: 'interrupted', startedAt: Date.parse(running.lastRunAt) + 5000 } } as const
  world.session = { ...world.session, turn_id: null, status: 'idle', turnTimings }
  await restart()
  await tickAt('08:01')
  const failed = { lastRunStatus: 'failed', activeExecutionId: undefined }
  expect(await plan()).toMatchObject({ ...failed, latestResult: { runId: 'cut off', summary: '本次执行失败。' } })
  expect(await plan(1)).toMatchObject({ ...failed, latestResult: { summary: '本地执行启动失败' } })
})

test('a run whose message had to wait for its turn still takes the agent’s report, and ends with that turn', async () => {
  const plans = ['reported', 'silent'].map(id => aLocalPlan({ id }))
  const { world, tickAt, endTurn, started, tool, plan } = await someLocalPlans(plans)
  world.isFull = true
  await tickAt('09:00')
  // Only the first of the two runs gets a report, so their ends can be told apart: `success` for
  // one, `waiting_result` for the other.
  const report = { plan_id: 'reported', execution_id: started[0]?.localPlan?.executionId, status: 'success' }
  await tool('record_result', { ...report, summary: '好' })
  await endTurn('session-1')
  await endTurn('session-2')
  expect(await plan()).toMatchObject({ lastRunStatus: 'success', latestResult: { summary: '好' } })
  expect(await plan(1)).toMatchObject({ lastRunStatus: 'waiting_result', activeExecutionId: undefined })
})

test('a plan goes on when its results have filled the store: the oldest make room', async () => {
  const reported = { status: 'success', reportedBy: 'agent', reportedAt: '2025-03-02T00:00:00.000Z' } as const
  // Each summary has 5,695 characters of three UTF-8 bytes, or 17,085 bytes. Ninety of them come
  // to about 1.5 MB.
  const executionHistory = Array.from({ length: 90 }, (_, day) => {
    return { ...reported, id: `${day}`, runId: `${day}`, summary: '好'.repeat(5695) }
  })
  const { tickAt, endTurn, started, failures, plan } = await someLocalPlans([aLocalPlan({ executionHistory })])
  await tickAt('09:00')
  await endTurn('session-1')
  expect(started.length).toBe(1)
  expect(failures).toEqual([])
  const kept = (await plan())?.executionHistory.map(({ reportedBy }) => reportedBy)
  // The new system result is the last of the 51, so 50 of the 90 old ones are kept and 40 have
  // made room.
  expect(kept?.length).toBe(51)
  expect(kept?.at(-1)).toBe('system')
})

test('a start that is refused is recorded, and not tried again', async () => {
  const { world, tickAt, started, plan } = await someLocalPlans([aLocalPlan()])
  world.refusal = new Error('The project is archived')
  await tickAt('09:00')
  // The obstacle is gone by 09:01, so a second try would succeed and show up in `started`. The
  // refused attempt has used up the occurrence.
  world.refusal = undefined
  await tickAt('09:01')
  expect(started).toEqual([])
  const logs = [expect.stringMatching(/ · 本地执行启动失败$/)]
  expect(await plan()).toMatchObject({ lastRunStatus: 'failed', logs, latestResult: { summary: '本地执行启动失败' } })
})

test('a window is stopped at its end, also past midnight, which is no failure', async () => {
  // 22:00 plus 180 minutes ends at 01:00 on the next day. Hence 00:59 still lies inside the
  // window, and the tick at 01:00 stops the run.
  const window = { scheduleMode: 'window', time: '22:00', duration: 180 } as const
  const { tickAt, endTurn, started, stopped, plan } = await someLocalPlans([
    aLocalPlan(window),
    aLocalPlan({ ...window, id: 'continuing', sessionTarget: 'existing' }),
  ])
  for (const time of ['23:00', '23:30', '2025-03-04T00:59']) await tickAt(time)
  // Two plans share the window but only one starts. The other wants an existing session, which a
  // continuous run doesn't allow, and gets a log line instead.
  expect(started).toMatchObject([{ note: expect.stringContaining('22:00 至结束时间，按每 5 分钟') }])
  expect(stopped).toEqual([])
  await tickAt('2025-03-04T01:00')
  expect(stopped).toEqual(['session-1'])
  await endTurn('session-1', { status: 'interrupted' })
  // An interrupted turn is otherwise recorded as `failed`. Here the window's end caused it, so the
  // run just waits for its result.
  expect((await plan())?.lastRunStatus).toBe('waiting_result')
  expect((await plan(1))?.logs).toEqual([expect.stringContaining('持续执行必须使用新建会话')])
})

test.each([
  ['08:55', 0],
  ['09:05', 1],
  ['09:20', 0],
])('with both, a turn that ends at %s starts %i', async (time, count) => {
  const { tickAt, endTurn, started } = await someLocalPlans([aLocalPlan({ trigger: 'both', predicate: 'turn' })])
  await tickAt(time)
  await endTurn('other')
  // An event before the schedule is followed by a tick at 09:00, so that the 08:55 case is judged
  // when the plan is due. The times have two-digit hours, so comparing them as text works.
  await tickAt(time < '09:00' ? '09:00' : time)
  expect(started).toHaveLength(count)
})

test('a file triggers a plan only from a completed turn of its source, and from inside that folder', async () => {
  const cwd = await temporaryFolder()
  const outside = await temporaryFolder()
  for (const folder of [cwd, outside]) await writeFile(join(folder, 'a.csv'), '')
  // The link lies inside the folder but its file lies outside, so a check of the named path alone
  // would accept it.
  await symlink(join(outside, 'a.csv'), join(cwd, 'link.csv'))
  const paths = ['a.csv', 'link.csv', join(outside, 'a.csv'), 'missing.csv', 'reported.csv']
  const { endTurn, started } = await someLocalPlans(
    paths.map(artifact =>
      aLocalPlan({ id: artifact, title: artifact, trigger: 'event', predicate: 'artifact', source: 'qpcr', artifact }),
    ),
  )
  // Neither turn may start anything: the first has the right name but failed, the second completed
  // under another name.
  await endTurn('other', { cwd, name: 'qPCR 分析', status: 'failed' })
  await endTurn('other', { cwd, name: '别的' })
  expect(started).toEqual([])
  // `reported.csv` is never written to disk and counts only because the turn lists it, while
  // `a.csv` is found in the folder.
  await endTurn('other', { cwd, name: 'qPCR 分析', artifacts: [join(cwd, 'reported.csv')] })
  await endTurn('session-1', { cwd, name: 'qPCR 分析' })
  expect(started.map(({ title }) => title)).toEqual(['a.csv', 'reported.csv'])
})

test('where plans move to the cloud nothing starts, but an old run’s end is recorded with its files', async () => {
  const running = aLocalPlan({ lastRunStatus: 'running', lastRunSessionId: 'old' })
  const { tickAt, endTurn, started, plan } = await someLocalPlans([running], { hold: true })
  await tickAt('09:00')
  // One path uses slashes and the other backslashes. Both labels must come out as the bare file
  // name.
  await endTurn('old', { artifacts: ['a/b.txt', 'C:\\x\\y.csv'] })
  expect(started).toEqual([])
  expect((await plan())?.latestResult).toMatchObject({
    status: 'missing',
    artifacts: [{ label: 'b.txt' }, { label: 'y.csv' }],
  })
})
