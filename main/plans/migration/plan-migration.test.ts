/*
 * Drives the whole migration against a test cloud account and a draft store, and checks what
 * arrives in the cloud. `oldPlans` builds that world. Its `hooks` can break off the work after a
 * chosen step or change the session that is read, `aLife` stands for one run of the process over
 * the same store, and `inCloud` reads the outcome. Many tests start several lives in a row, since
 * resuming from stored records is what they examine.
 */
import { expect, test } from 'vitest'
import { aLocalPlan } from '../../../common/plans/plans.fixture.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { faults } from '../../../tests/support/services.ts'
import { aCloudAccount } from '../cloud-account.fixture.ts'
import { workspaceKey } from '../local/plan-workspace.ts'
import { aDraftStore } from '../local-plans.fixture.ts'
import { LocalPlanScheduler, type SchedulerDependencies } from '../scheduler/local-plan-scheduler.ts'
import type { SessionState } from '../scheduler/run-end.ts'
import { PlanMigration } from './plan-migration.ts'

const result = {
  id: 'result-1',
  runId: 'run',
  status: 'success',
  summary: '正常',
  reportedBy: 'agent',
  reportedAt: '',
} as const
const oldPlan = aLocalPlan({ projectId: 'lab', executionHistory: [result] })
const idle = {
  project_id: 'lab',
  turn_id: null,
  approval_count: 0,
  waiting_input: false,
  status: 'idle',
  turnTimings: {},
}

/** `hooks.step` is called after each write to the store and each answer. While it throws, the process is as dead. */
async function oldPlans(plans: unknown[] = [oldPlan]) {
  const hooks = { step() {}, session: idle as SessionState }
  const made = await aCloudAccount(() => hooks.step())
  const { account, services } = made
  const drafts = await aDraftStore(() => account.accountKey())
  await drafts.action({ kind: 'write', key: workspaceKey, value: { plans } })
  // The hook runs after the work has settled. If it throws, the caller sees a failure although the
  // write has already been made, as when a process dies between a write and its next line.
  const stepAfter = <T>(work: Promise<T>) => work.finally(() => hooks.step())
  const shared = {
    clock: systemClock,
    findAccountKey: () => account.findAccountKey(),
    report() {},
    drafts: Object.assign(Object.create(drafts), {
      // Reads aren't counted as steps; writes and other actions are.
      action: (request: { kind: 'read'; key: string }) =>
        request.kind === 'read' ? drafts.action(request) : stepAfter(drafts.action(request)),
      migrationJournal: (...call: Parameters<typeof drafts.migrationJournal>) =>
        stepAfter(drafts.migrationJournal(...call)),
      updatePlans: (...call: Parameters<typeof drafts.updatePlans>) => stepAfter(drafts.updatePlans(...call)),
    }),
  }
  // Each call gives a new migration and scheduler, so state in memory is lost while the store and
  // the services carry over.
  const aLife = () =>
    new PlanMigration({
      ...made,
      ...shared,
      scheduler: new LocalPlanScheduler({
        ...shared,
        turns: { on: () => () => {} },
      } as unknown as SchedulerDependencies),
      installationId: async () => 'installation',
      readSession: async () => hooks.session,
    })
  const inCloud = (accountId = services.trial.id) => {
    const { planStore, migrations, runStore } = services.office.planner
    return planStore.page(accountId, { limit: 100 }).items.map(plan => ({
      status: plan.config.status,
      state: migrations.list(accountId).find(({ id }) => id === plan.migrationId)?.state,
      results: migrations.resultsOf(plan).items,
      run: runStore.findLatest(plan.id),
    }))
  }
  return { ...made, hooks, drafts, aLife, inCloud }
}

const arrived = [{ status: 'paused', state: 'server_owned', results: [result], run: undefined }]

test('an old plan arrives paused with its results, stays here read-only, and is then left alone', async () => {
  // The second plan has no id and can't be moved, which is why `remaining` falls from 2 to 1 and
  // not to 0.
  const { services, drafts, aLife, inCloud } = await oldPlans([oldPlan, { title: 'damaged' }])
  const migration = aLife()
  services.office.switches.set('plan-migration-off')
  await expect(migration.migrate()).rejects.toThrow('等待云端自动迁移服务。')
  expect(await migration.status()).toMatchObject({ remaining: 2, message: '旧计划已保留，云端就绪后将自动同步。' })
  // The capability check comes before the journal is created, so a refused pass leaves none
  // behind.
  expect(await drafts.migrationJournal('read')).toBeNull()

  services.office.switches.clear('plan-migration-off')
  expect(await migration.migrate()).toMatchObject({ remaining: 1, message: expect.stringContaining('正在后台同步') })
  expect(inCloud()).toEqual(arrived)
  await expect(drafts.action({ kind: 'clear', key: workspaceKey })).rejects.toThrow('仅可查看原始记录')
  await migration.migrate()
  // One import and three acknowledgements make four. The second `migrate` adds nothing for the
  // plan that has arrived, and the damaged one never gets as far as a request.
  expect(services.requests(/^POST .*migrations/)).toHaveLength(4)
})

test('killed after each of its steps in turn, it goes on, and the plan arrives once', async () => {
  let fatalStep = 0
  // Each round builds a fresh world and dies one step later. With `fatalStep` at 3, two steps
  // pass, and the third and all after it throw.
  for (let isPastTheEnd = false; !isPastTheEnd; ) {
    const { hooks, aLife, inCloud } = await oldPlans()
    let stepsLeft = ++fatalStep
    hooks.step = () => {
      if (--stepsLeft <= 0) throw new Error('Killed')
    }
    await Promise.allSettled([aLife().migrate()])
    // Steps are left over only when the pass ended before the fatal one, so the first round
    // without a kill is the last.
    isPastTheEnd = stepsLeft > 0
    hooks.step = () => {}
    expect(await aLife().migrate()).toEqual({ remaining: 0, reviewReady: false, message: '' })
    expect(inCloud(), `killed at step ${fatalStep}`).toEqual(arrived)
  }
  // Guards against a loop that ends early because the hook is hardly called any more, which would
  // leave most steps untested.
  expect(fatalStep).toBeGreaterThan(15)
})

test('a request whose answer is lost is sent again byte for byte, though the project has gone meanwhile', async () => {
  const { services, host, aLife, inCloud } = await oldPlans()
  for (const request of ['POST /api/plans/v1/migrations', /\/ack$/]) {
    services.faults.next(request, faults.loseAnswer())
    expect((await aLife().migrate()).remaining).toBe(1)
    // After this a request built anew could come out differently, so equal bodies show that it was
    // taken from the journal.
    host.publish('projects', { id: 'lab', archived: true })
  }
  await aLife().migrate()
  expect(inCloud()).toEqual(arrived)
  const bodies = services.requests(/^POST .*migrations/).map(({ body }) => body.toString())
  // The import is sent twice, the first acknowledgement twice and the other two once each: 2 + 2 +
  // 1 + 1 = 6 requests, of which 4 are distinct.
  expect(bodies.length).toBe(6)
  expect(new Set(bodies).size).toBe(4)
})

test.each([/capabilities$/, /^POST .*migrations$/, /source$/, /ack$/])(
  'a switch of account during %s ends the pass',
  async request => {
    const { services, account, signIn, aLife, inCloud } = await oldPlans()
    const migration = aLife()
    const other = services.addAccount()
    const held = services.hold(request)
    // The expectation is attached before the account changes, so the rejection is already handled
    // when it comes.
    const pass = expect(migration.migrate()).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
    await held.arrived
    await account.logout()
    await signIn(other)
    held.release()
    await pass
    // The second account has no plans of its own, and must not be given those of the first.
    expect((await migration.migrate()).remaining).toBe(0)
    expect(inCloud(other.id)).toEqual([])
    await account.logout()
    await signIn()
    await migration.migrate()
    expect(inCloud()).toEqual(arrived)
  },
)

test('a plan that is running waits for its turn’s end, which it takes along', async () => {
  const lastRun = { lastRunStatus: 'running', lastRunSessionId: 'session', lastRunAt: new Date(5500).toISOString() }
  const { hooks, aLife, inCloud } = await oldPlans([{ ...oldPlan, ...lastRun }])
  const ended = (completedAt: number) =>
    ({ ...idle, turnTimings: { turn: { status: 'completed', completedAt } } }) as const
  // The run began at 5500. A turn completed at 4000 isn't taken for its end, and one completed at
  // 5000 isn't either while input is awaited. Only the same turn without that wait, set below,
  // lets the plan move.
  for (const session of [ended(4000), { ...ended(5000), waiting_input: true }]) {
    hooks.session = session
    expect((await aLife().migrate()).remaining).toBe(1)
    expect(inCloud()).toEqual([])
  }
  hooks.session = ended(5000)
  await aLife().migrate()
  // The end of the run is added as a result of its own, ahead of the older one. It is `missing`
  // because no report came from the agent.
  expect(inCloud()[0]?.results).toMatchObject([{ id: 'migration-result-plan-1', status: 'missing' }, result])
})

test('a plan whose run broke off before it had a session arrives too, with all results that can be read', async () => {
  const executionHistory = [{ summary: 'without an id' }, result]
  // Marked as running but without a session id, so there is no session to ask and the run is
  // closed as a failed start. The history entry without an id doesn't reach the cloud's results.
  const { aLife, inCloud } = await oldPlans([{ ...oldPlan, lastRunStatus: 'running', executionHistory }])
  expect((await aLife().migrate()).remaining).toBe(0)
  expect(inCloud()[0]?.results).toMatchObject([{ status: 'failed', summary: '本地执行启动失败' }, result])
})
