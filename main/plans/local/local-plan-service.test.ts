/*
 * Tests the local plan service through the fixture: proposals and their decisions, refused
 * arguments, paging, and the results of runs. Two helpers give the starting points, an undecided
 * proposal and a run that has just begun. The tests then move the clock, the account or the
 * service's life from there. Failures are compared as text, with `no failure` for success.
 */
import { expect, test, vi } from 'vitest'
import type { PlanSummary, ProposalAnswer } from '../../../common/plans/index.ts'
import { aLocalPlan } from '../../../common/plans/plans.fixture.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { someLocalPlans } from '../local-plans.fixture.ts'

/**
 * The fixture's clock stands at 08:00 on the day before, so this wish is valid and lies ahead. The
 * refused cases below change only the fields they are about.
 */
const wish = { title: '汇总', note: '汇总日志', project_id: 'lab', date: '2025-03-04', time: '09:00' }

async function aProposal() {
  const plans = await someLocalPlans()
  const { proposalId: id, plan } = (await plans.tool('create', {
    ...wish,
    confirm: true,
  })) as ProposalAnswer<PlanSummary>
  // Looked up at each use, as a restart replaces the service.
  const proposals = () => plans.service().proposals
  return {
    ...plans,
    // Confirms as whoever is signed in, whereas cancelling and the status use a fixed owner. The
    // case with another account depends on this.
    confirm: () => proposals().confirm(id, plans.world.account),
    cancel: () => proposals().cancel(id, 'ada'),
    status: () => proposals().status(id, plan.id, 'ada'),
  }
}

test('only the user’s confirmation makes a plan, once, and that stands after its deletion and a restart', async () => {
  const { service, confirm, cancel, status, restart, plan } = await aProposal()
  expect((await status()).state).toBe('pending')
  expect(await plan()).toBeUndefined()
  // All three start together and the order counts: the first confirmation makes the plan, the
  // second gets the same one, and the cancellation comes too late.
  const [first, again, cancelled] = await Promise.all([confirm(), confirm(), failureOf(cancel())])
  expect(again.id).toBe(first.id)
  expect(cancelled).toBe('PLAN_ALREADY_CREATED 计划已经创建。')
  expect((await service().list({}, 'ada')).items).toMatchObject([{ id: first.id, repeat: 'once', duration: 60 }])
  // This draft drops the plan and carries no decisions. The checks after the restart pass only if
  // the confirmation is remembered in spite of it.
  await service().writeWorkspaceDraft({ plans: [], proposalDecisions: {}, cloudAuthority: 'cloud-pending' }, 'ada')
  await restart()
  expect(await status()).toMatchObject({ state: 'confirmed', deleted: true })
  expect(await failureOf(confirm())).toBe('PLAN_ALREADY_CREATED 该提案已创建过计划，计划后来已被删除。')
})

// A proposal can be confirmed for 600,000 ms, which is ten minutes, the last millisecond included:
// one more and it has expired. A restart or another account gives the same code as expiry.
test.each<[string, (made: Awaited<ReturnType<typeof aProposal>>) => unknown, string]>([
  ['in its last millisecond', ({ world }) => (world.now += 600_000), 'no failure'],
  ['after that', ({ world }) => (world.now += 600_001), 'PLAN_PROPOSAL_EXPIRED'],
  ['after a restart', ({ restart }) => restart(), 'PLAN_PROPOSAL_EXPIRED'],
  ['by another account', ({ world }) => (world.account = 'grace'), 'PLAN_PROPOSAL_EXPIRED'],
  ['after its cancellation', ({ cancel }) => cancel(), 'PLAN_PROPOSAL_CANCELLED'],
  ['while the plans move', ({ scheduler }) => scheduler().quiesceForCloud('ada'), 'PLAN_CLOUD_OWNED'],
])('a proposal is confirmed %s', async (_when, change, outcome) => {
  const made = await aProposal()
  // Some changes return a promise and others a plain value; `await` takes both.
  await change(made)
  expect(await failureOf(made.confirm())).toContain(outcome)
})

// 30 February and 24:00 have the right form but don't exist, and count as missing. A window that
// ends at 09:00 on its first day has no length, as it also starts then. In the last case, 07:44 is
// 16 minutes before the clock's 08:00.
test.each([
  [{ note: ' ' }, '计划名称和计划事项不能为空。'],
  [{ project_id: ' ' }, '智能体计划需要选择一个本地项目。'],
  [{ date: '2025-02-30' }, '按时间执行的计划需要日期。'],
  [{ time: '24:00' }, '按时间执行的计划需要时间。'],
  [{ schedule_mode: 'window' }, '持续执行计划需要完整的开始和结束时间。'],
  [{ schedule_mode: 'window', end_date: wish.date, end_time: '09:00' }, '持续执行计划的结束时间必须晚于开始时间。'],
  [{ trigger: 'event' }, '事件计划需要条件模板。'],
  [{ date: '2025-03-03', time: '07:44' }, '计划的执行时间已经过去，请改到以后。'],
])('a proposal with %o is refused', async (fields, message) => {
  const { tool } = await someLocalPlans()
  await expect(tool('create', { ...wish, ...fields })).rejects.toThrow(message)
})

test('the list is searched and paged', async () => {
  const plans = Array.from({ length: 60 }, (_, index) =>
    aLocalPlan({ id: `${index}`, note: index < 3 ? 'Weekly report' : '' }),
  )
  const { service } = await someLocalPlans(plans)
  // In the order of the expected text: a page has 20 items by default and 50 at most, 2.9 is
  // rounded down to 2, and an unreadable cursor starts at the beginning. The cursor is an offset,
  // so 50 leaves 10 of the 60 plans. The query is trimmed and ignores case, which finds the three
  // reports.
  const filters = [
    {},
    { limit: 75 },
    { limit: 2.9, cursor: 'x' },
    { cursor: '50' },
    { query: ' REPORT ' },
    { type: 'human' },
  ]
  const pages = await Promise.all(filters.map(filter => service().list(filter, 'ada')))
  expect(pages.map(page => `${page.items.length} ${page.next_cursor ?? 'end'}`).join()).toBe(
    '20 20,50 50,2 2,10 end,3 end,0 end',
  )
})

async function aRunningPlan() {
  const plans = await someLocalPlans([aLocalPlan()])
  await plans.tickAt('09:00')
  // The report has to name the run that the scheduler began, so its id is taken from the recorded
  // start.
  const report = { plan_id: 'plan-1', execution_id: plans.started[0]?.localPlan?.executionId, status: 'partial' }
  return {
    ...plans,
    // Without a thread, the report comes from `session-1`, the session of this run.
    report: (summary: string, thread?: string) =>
      failureOf(plans.tool('record_result', { ...report, summary }, thread)),
  }
}

test('a run takes one result, from its own turn, and it outlasts the turn’s end', async () => {
  const { report, endTurn, plan } = await aRunningPlan()
  // The execution id is right, but the thread isn't the one that runs the plan.
  expect(await report('一半', 'another')).toMatch(/^PLAN_EXECUTION_STALE/)
  // Repeating the same summary is accepted; a different one is refused once the first is taken.
  const outcomes = await Promise.all([report('一半'), report('一半'), report('别的')])
  expect(outcomes).toEqual(['no failure', 'no failure', 'PLAN_RESULT_CONFLICT 该执行已经回填过不同结果。'])
  await endTurn('session-1')
  // The turn ended as completed, yet the partial report stands: the run counts as failed, and the
  // history still has one entry.
  expect(await plan()).toMatchObject({
    lastRunStatus: 'failed',
    executionHistory: [{ summary: '一半', reportedBy: 'agent' }],
  })
})

test('a report that couldn’t be written isn’t taken for recorded, and after a restart any turn may repeat it', async () => {
  const { drafts, report, restart, plan } = await aRunningPlan()
  // Bound to the store, so that the replacement below can still call the real method.
  const changePlans = drafts.changePlans.bind(drafts)
  // For one write, the update runs but its value becomes a list, which the store refuses. The
  // service has then done its part without anything being saved.
  vi.spyOn(drafts, 'changePlans').mockImplementationOnce(update =>
    changePlans(stored => ({ ...update(stored), value: [] })),
  )
  expect(await report('一半')).toMatch(/^INVALID_INPUT/)
  // Had the failed report been remembered, this other summary would be a conflict.
  expect(await report('别的')).toBe('no failure')
  expect((await plan())?.executionHistory).toMatchObject([{ summary: '别的' }])

  const second = await aRunningPlan()
  await Promise.all([restart(), second.restart()])
  // Before a restart, a report from this thread is refused as stale. Afterwards the execution id
  // is enough.
  expect(await second.report('一半', 'another')).toBe('no failure')
})

test('the user’s result closes the open run, or stands by itself', async () => {
  const { service, plan } = await aRunningPlan()
  const enter = (summary: string) => service().executions.recordUserResult('plan-1', summary, undefined, 'ada')
  // A blank summary still closes the open run, with a standard text in its place, so the result
  // carries the id of the execution.
  expect(await enter(' ')).toMatchObject({ runId: expect.stringMatching(/^execution-/), summary: '等待补录结果。' })
  // No run is open any more, so this result gets a `manual-` id of its own.
  expect(await enter('补上')).toMatchObject({ runId: expect.stringMatching(/^manual-/), status: 'success' })
  expect(await plan()).toMatchObject({ lastRunStatus: 'success', status: 'active', activeExecutionId: undefined })
})
