/*
 * Runs the main process against the plans service and checks how plans come about, start and move
 * between the two. The shared setup first opens the account's projects and waits until the service
 * lists this desktop as a target, since a plan can't name where it runs before that. Tests then
 * act from the window's side and follow the outcome in the service's own stores. Where a model is
 * involved, its answers are queued before the message that uses them up.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { aLocalPlan, aPlanConfig } from '../../../common/plans/plans.fixture.ts'
import { call, say, silence } from '../../../services/model/scripts/language.ts'
import { aWorkbench, hasEnded } from './workbench/workbench.fixture.ts'

/**
 * Returns the first truthy result. An error thrown in the check ends the wait at once, which is
 * why the checks use optional chaining for what hasn't arrived yet.
 */
const patiently = <T>(check: () => T) => vi.waitUntil(check, { timeout: 60_000, interval: 50 })

/** The whole main process, open to the plans service, which has heard of its project. */
async function aPlanningDesktop() {
  const desktop = await aWorkbench()
  const { services, ask, projectId } = desktop
  const { planner } = services.office
  const accountId = services.trial.id
  await ask('vrd:device', { kind: 'authorize-projects' })
  // A target may be listed before its projects are, so the wait is for one that has some.
  const target = await patiently(() => planner.targets.list(accountId).find(({ projects }) => projects.length > 0))
  const execution_target = { kind: 'desktop', target_id: target.id, project_id: projectId } as const
  // Gives back the run itself, so it can be handed straight on, for instance to be cancelled.
  const runIn = (planId: string, state: string) =>
    patiently(() => planner.runStore.page(planId).items.find(run => run.state === state))
  return { ...desktop, planner, accountId, execution_target, runIn }
}

test('the agent proposes a plan; confirmed, it runs, writes its report and reports its result', async () => {
  const { planner, accountId, ask, act, write, until, runIn, project, projectId, revision } = await aPlanningDesktop()
  await write('每天 9 点分析表格')
  await until(hasEnded)
  // The defaults keep an empty list from throwing here; the confirmation below then fails with a
  // readable mismatch.
  const [{ id: proposalId = '' } = {}] = planner.proposals.listPending(accountId)
  const confirmed = await ask('vrd:local-plan', { kind: 'confirm-proposal', proposalId, revision })
  expect(confirmed).toMatchObject({ value: { title: '分析表格', time: '09:00', repeat: 'daily', projectId } })
  // A project that an active plan runs in can't be archived until the plan is paused.
  await expect(act('projectUpdate', { id: projectId, archived: true })).rejects.toThrow('请先暂停关联的智能体计划。')

  const plan = planner.planStore.read(planner.proposals.read(accountId, proposalId).plan_id ?? '')
  // Opens a run right away, as the plan's own time is nine in the morning.
  planner.runs.openNow(plan)
  const { result } = await runIn(plan.id, 'success')
  expect(result?.summary).toMatch(/行数据。图和报告已写入/)
  expect(await readFile(join(project, '演示结果/report.md'), 'utf8')).toContain('# 数据概览')
})

test('a file from another session triggers a plan, whose run waits for an approval and is cancelled', async () => {
  const { services, planner, accountId, execution_target, finishTask, write, runIn } = await aPlanningDesktop()
  const session_id = await finishTask('测量')
  // The condition names this session, so the service has to know it before the plan is created.
  await patiently(() => planner.targets.list(accountId)[0]?.sessions.some(({ id }) => id === session_id))
  const condition = { predicate: 'artifact', source: execution_target, session_id, path: 'a.csv' } as const
  const config = aPlanConfig({
    type: 'agent',
    status: 'active',
    execution_target,
    schedule: { trigger: 'event', condition },
  })
  const plan = planner.plans.create(accountId, config as Parameters<typeof planner.plans.create>[1])
  const patch = '*** Begin Patch\n*** Add File: a.csv\n+1\n*** End Patch'
  const outside = call('run_command', { command: 'true', outside_sandbox: true })
  // Used up in this order: the patch that adds a.csv, the words that end the watched turn, the
  // command outside the sandbox at which the plan's run stops for approval, and silence for
  // anything asked after that.
  for (const answer of [call('apply_patch', { patch }), say('写好了'), outside, silence()])
    services.model.next([answer])
  await write('再测一次')
  // Cancelled only after the run is seen waiting, which proves that the file triggered the plan
  // and the approval was asked for.
  planner.runs.cancel(await runIn(plan.id, 'waiting_input'))
  await runIn(plan.id, 'cancelled')
})

test('a session that was still empty when it was chosen triggers its plan', async () => {
  const { services, planner, accountId, execution_target, write, runIn } = await aPlanningDesktop()
  // Taken before anything has been written in it, so the plan is tied to a session without a
  // single turn.
  const { id: session_id } = await patiently(() => planner.targets.list(accountId)[0]?.sessions[0])
  const condition = { predicate: 'turn', source: execution_target, session_id, path: null } as const
  const schedule = { trigger: 'event', condition } as const
  const config = aPlanConfig({ type: 'agent', status: 'active', note: '分析表格', execution_target, schedule })
  const plan = planner.plans.create(accountId, config as Parameters<typeof planner.plans.create>[1])
  // Queued for the measuring turn, whose end is what sets off the plan.
  services.model.next([say('测好了')])
  await write('测量')
  await runIn(plan.id, 'success')
})

test('the account’s other devices learn of a session while the plans service is closed', async () => {
  const { services, planner, accountId, finishTask } = await aPlanningDesktop()
  // Switched off before the task, so that the session can't have been announced while plans were
  // still open.
  services.office.switches.set('plans-off')
  const sessionId = await finishTask('测量')
  await patiently(() => planner.targets.list(accountId)[0]?.sessions.some(({ id }) => id === sessionId))
})

test('an old local plan moves to the cloud, paused and in its project', async () => {
  const { planner, accountId, ask, projectId, execution_target, revision } = await aPlanningDesktop()
  await ask('vrd:local-plan', { kind: 'write-draft', value: { plans: [aLocalPlan({ projectId })] } })
  // Asks again on each round until the service owns the plan, so a single refused or early attempt
  // does no harm.
  await patiently(async () => {
    const status = await ask('vrd:cloud-plan-migration', { kind: 'migrate', revision })
    return status.ok && planner.migrations.list(accountId)[0]?.state === 'server_owned'
  })
  // The expected list has one entry and its length counts, so the repeated requests above must not
  // have made copies.
  expect(planner.planStore.page(accountId, { limit: 9 }).items).toMatchObject([
    { config: { status: 'paused', execution_target } },
  ])
  // A revision that isn't the current one is taken for another session and refused, even for a
  // mere status.
  expect(await ask('vrd:cloud-plan-migration', { kind: 'status', revision: revision + 1 })).toMatchObject({
    code: 'SESSION_CHANGED',
  })
})
