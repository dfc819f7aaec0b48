/*
 * Runs the plans API through requests against a planner that each test sets up for itself with
 * aPlanner. Most checks compare a short outcome text, which is the status and, where the refusal
 * has one, its code, as in "404 PLAN_OPERATION_NOT_FOUND". Other state is moved by hand through
 * the clock, the switches and the simulated computer. The order of requests inside a test matters,
 * because revisions, receipts and migration stages build on what was sent before.
 */
import * as v from 'valibot'
import { expect, test } from 'vitest'
import { cloudPlanSchema, planTargetSchema } from '../../common/plans/index.ts'
import { aPlanConfig, type ConfigFields } from '../../common/plans/plans.fixture.ts'
import { outcomeOf } from '../answers.fixture.ts'
import { aPlanner } from './planner.fixture.ts'

test('the samples and the computers have the form that the window reads, and come in pages', async () => {
  const { call } = await aPlanner({ samples: ['plans'] })
  const first = await call('GET plans?limit=3')
  // There are four samples, so a first page of three leaves one for the page behind the cursor,
  // and after that next_cursor has to be null.
  const rest = await call(`GET plans?limit=3&before=${first.next_cursor}`)
  const plans = v.parse(v.array(cloudPlanSchema), [...first.items, ...rest.items])
  // The agent sample is the last in the table of samples and yet is expected first, which holds
  // the list to showing newer plans before older ones.
  expect(plans.map(({ config }) => `${config.type} ${config.status}`)).toEqual([
    'agent draft',
    ...Array(3).fill('human active'),
  ])
  expect(rest.next_cursor).toBeNull()
  // The title has HEK293T in capitals while the query is in lower case, so this also requires a
  // search that ignores case.
  expect((await call('GET plans?query=hek293&status=active')).items).toHaveLength(1)
  const [target] = v.parse(v.array(planTargetSchema), (await call('GET targets')).items)
  expect(target).toMatchObject({ state: 'ready', plans_v1: true, projects: [{ id: 'lab' }] })
})

test('an operation has one effect and one receipt, and belongs to its account', async () => {
  const { services, send, call, outcome } = await aPlanner()
  // A new plan must be sent with revision 0, and the operation id needs at least 12 characters;
  // this one has 15.
  const body = { operation_id: 'first-operation', expected_revision: 0, config: aPlanConfig() }
  expect(await outcome('GET operations/first-operation')).toBe('404 PLAN_OPERATION_NOT_FOUND')
  // The replies are compared as raw text, so a repeated request and a later lookup must both give
  // back the first receipt character for character.
  const receipt = await (await send('POST plans', body)).text()
  expect(await (await send('POST plans', body)).text()).toBe(receipt)
  expect(await (await send('GET operations/first-operation')).text()).toBe(receipt)
  // The same operation id with another title is not a repetition, so it must be refused rather
  // than answered with the old receipt.
  expect(await outcome('POST plans', { ...body, config: aPlanConfig({ title: '别的' }) })).toBe(
    '409 PLAN_IDEMPOTENCY_CONFLICT',
  )
  const { items } = await call('GET plans')
  expect(items).toHaveLength(1)
  // A plan that was just created is at revision 1, so an edit that expects 2 must fail instead of
  // overwriting.
  expect(await outcome(`PATCH plans/${items[0].id}`, { expected_revision: 2, config: aPlanConfig() })).toBe(
    '409 PLAN_REVISION_CONFLICT',
  )
  const token = services.tokenFor(services.addAccount())
  // The refusal code differs between plans and operations, so the check accepts any PLAN_ code as
  // long as the status is 404. A 403 would tell the other account that the record exists.
  for (const path of [`plans/${items[0].id}`, `plans/${items[0].id}/runs`, 'operations/first-operation']) {
    expect(await outcomeOf(services.request(`GET /api/plans/v1/${path}`, { token }))).toMatch(/^404 PLAN_/)
  }
})

test('no plan, run, proposal or computer of an account can be read, changed or used by another', async () => {
  const { services, call, create, runNow, latestRun, agentConfig } = await aPlanner()
  const id = await create()
  const config = agentConfig()
  await runNow(id)
  const run = await latestRun(id)
  const proposal = await call('POST proposals', { config })
  const change = { expected_revision: 1 }
  const attempts: [string, object?][] = [
    [`GET plans/${id}/occurrences`],
    [`GET plans/${id}/legacy-results`],
    [`GET runs/${run.id}`],
    [`GET proposals/${proposal.id}`],
    [`PATCH plans/${id}`, { ...change, config }],
    [`POST plans/${id}/actions`, { ...change, action: 'delete' }],
    [`POST plans/${id}/runs`, change],
    [`POST runs/${run.id}/cancel`, {}],
    [`POST runs/${run.id}/results`, { ...change, status: 'failed', summary: '假的', detail: '', artifacts: [] }],
    [`POST proposals/${proposal.id}/decision`, { decision: 'confirm' }],
    ['POST plans', { expected_revision: 0, config }],
    ['POST proposals', { config }],
  ]
  const token = services.tokenFor(services.addAccount())
  for (const [address, fields] of attempts) {
    // The request is sent as it stands, so the operation id that the write schemas demand is added
    // here, while reads get no body. All attempts share one id, which only works if a refused
    // request leaves no receipt: otherwise the next body would meet an idempotency conflict.
    const body = fields && { operation_id: 'of-another-account', ...fields }
    // Only the first space is replaced, so "GET runs/1" becomes "GET /api/plans/v1/runs/1".
    const outcome = await outcomeOf(services.request(address.replace(' ', ' /api/plans/v1/'), { token, body }))
    // The 409 is allowed for the attempts to create or propose something, which name no foreign
    // record in the path but a foreign computer in the config.
    expect(outcome, address).toMatch(/^404 PLAN_|^409 PLAN_TARGET_UNAVAILABLE/)
  }
})

test('only a complete plan is activated, but any can be a draft', async () => {
  const { host, outcome, agentConfig } = await aPlanner()
  const condition = { predicate: 'artifact', source: host.place, session_id: 'other', path: 'a.csv' } as const
  const window = { mode: 'window', repeat: 'once', end_date: '2030-01-07', end_time: '10:00' } as const
  // Each case spoils one part of an otherwise complete agent config: the target, the session, or
  // the schedule with its window and condition.
  const cases: [ConfigFields, string][] = [
    [{ execution_target: null }, '409 PLAN_TARGET_UNAVAILABLE'],
    [{ execution_target: { ...host.place, project_id: 'gone' } }, '409 PLAN_TARGET_UNAVAILABLE'],
    [{ session_policy: { mode: 'existing', session_id: 'gone' } }, '409 PLAN_SESSION_UNAVAILABLE'],
    [{ schedule: { local_time: null } }, '422 PLAN_INVALID'],
    [{ schedule: { ...window, end_time: '09:00' } }, '422 PLAN_INVALID'],
    [{ schedule: { ...window, repeat: 'daily' } }, '422 PLAN_INVALID'],
    [{ schedule: { ...window, local_time: '06:00', end_time: '07:30' } }, '422 PLAN_INVALID'],
    [{ schedule: { trigger: 'event', condition: { ...condition, path: '../a.csv' } } }, '422 PLAN_INVALID'],
    [{ schedule: { trigger: 'event', condition: { ...condition, session_id: null } } }, '409 PLAN_SESSION_UNAVAILABLE'],
  ]
  const save = (fields: ConfigFields) => outcome('POST plans', { expected_revision: 0, config: agentConfig(fields) })
  for (const [fields, refusal] of cases) {
    expect(await save(fields)).toEqual(refusal)
    // The same fields pass once the status is draft, which shows that these rules belong to
    // activation and not to the form of the config.
    expect(await save({ ...fields, status: 'draft' })).toBe('200')
  }
  // An unknown time zone and the 30th of February stay out of the loop above, since the loop would
  // also expect a draft with them to be accepted.
  expect(await save({ schedule: { time_zone: '火星' } })).toBe('422 PLAN_INVALID')
  expect(await save({ schedule: { start_date: '2030-02-30' } })).toBe('422 PLAN_INVALID')
  // The computer is registered again without plans_v1, so a config that is otherwise complete now
  // fails for the computer's ability alone.
  host.register({ plans_v1: false })
  expect(await save({})).toBe('409 PLAN_EXECUTOR_UPGRADE_REQUIRED')
})

test('a plan is paused before its rights change, and comes back from the archive paused', async () => {
  const { call, create, edit, act, outcome } = await aPlanner()
  const id = await create()
  expect(await edit(id, { permission: 'workspace_auto' })).toBe('409 PLAN_PAUSE_BEFORE_REBIND')
  expect(await act(id, 'activate')).toBe('409 PLAN_ACTION_UNAVAILABLE')
  expect(await act(id, 'pause')).toBe('200')
  expect(await edit(id, { permission: 'workspace_auto' })).toBe('200')
  await act(id, 'archive')
  await act(id, 'reopen')
  // Creation gives revision 1, then pause, edit, archive and reopen each add one, which makes 5.
  // The two refused requests before the pause must not count.
  expect(await call(`GET plans/${id}`)).toEqual({
    id,
    revision: 5,
    config: expect.objectContaining({ status: 'paused' }),
  })
  await act(id, 'delete')
  expect((await call('GET plans')).items).toEqual([])
  // Deletion takes the plan out of the list, but the history of its runs can still be read.
  expect(await outcome(`GET plans/${id}/runs`)).toBe('200')
})

test('a proposal becomes one plan, and its decision is final', async () => {
  const { call, outcome, agentConfig, goTo } = await aPlanner()
  const propose = async () => (await call('POST proposals', { config: agentConfig() })).id
  const confirmed = await propose()
  const cancelled = await propose()
  const late = await propose()
  const decide = (id: string, decision: string) => outcome(`POST proposals/${id}/decision`, { decision })
  expect((await call('GET plans')).items).toEqual([])
  // Each decision is sent twice: repeating the same one is accepted, and the last check of this
  // test shows that it makes no second plan.
  for (const _ of [1, 2])
    expect([await decide(confirmed, 'confirm'), await decide(cancelled, 'cancel')]).toEqual(['200', '200'])
  expect((await call('GET proposals')).items).toMatchObject([{ id: late }])
  // By 08:11 the undecided proposal has expired. The decided ones must still be refused for their
  // decision and not for their age.
  goTo('08:11')
  expect(await decide(confirmed, 'cancel')).toBe('409 PLAN_ALREADY_CREATED')
  expect(await decide(cancelled, 'confirm')).toBe('409 PLAN_PROPOSAL_CANCELLED')
  expect(await decide(late, 'confirm')).toBe('409 PLAN_PROPOSAL_EXPIRED')
  expect((await call('GET plans')).items).toMatchObject([{ id: (await call(`GET proposals/${confirmed}`)).plan_id }])
})

test('whatever the page shows raises the revision, and nothing else does', async () => {
  const { host, call, create, agentConfig, goTo } = await aPlanner()
  const isNoticed = async (change: () => unknown) => {
    // Computers are looked at when they are asked for, so this settles earlier changes first;
    // otherwise the revision read next could rise for a reason other than the tested change.
    await call('GET targets')
    const { revision } = await call('GET plans')
    await change()
    return (await call(`GET changes?cursor=${revision}`)).items.length > 0
  }
  expect(await isNoticed(() => goTo('08:01'))).toBe(true)
  // What a session is doing is left out of the view of a computer, so a new status goes unnoticed,
  // while a new title in the next check is seen.
  expect(await isNoticed(() => host.publish('sessions', { id: 'own', status: 'running' }))).toBe(false)
  expect(await isNoticed(() => host.publish('sessions', { id: 'own', title: '新名字' }))).toBe(true)
  expect(await isNoticed(create)).toBe(true)
  expect(await isNoticed(() => call('POST proposals', { config: agentConfig() }))).toBe(true)
  expect(await isNoticed(() => goTo('09:00'))).toBe(true)
  // The minute after 09:00 brings nothing new to show, so the passing of time alone must not raise
  // the revision.
  expect(await isNoticed(() => goTo('09:01'))).toBe(false)
})

test.each([
  ['plans-off', 'enabled', '403 PLANS_DISABLED'],
  ['plans-read-only', 'writable', '403 PLANS_READ_ONLY'],
  ['plan-dispatch-off', 'dispatch_enabled', '403 PLAN_DISPATCH_DISABLED'],
] as const)('%s shows in the capabilities and refuses', async (name, capability, refusal) => {
  const { services, call, create, outcome } = await aPlanner()
  const id = await create()
  // The switch is set only after the plan exists, because the first two switches would refuse its
  // creation too. One and the same run request then meets each of the three refusals.
  services.office.switches.set(name)
  expect((await call('GET capabilities'))[capability]).toBe(false)
  expect(await outcome(`POST plans/${id}/runs`, { expected_revision: 1 })).toBe(refusal)
})

test('an old plan is handed over in order, by its own installation, and only then activated', async () => {
  const { host, call, outcome, act, agentConfig } = await aPlanner()
  // The proof must have the form of 64 lower-case hex digits, or the schema would refuse it before
  // the migration could compare it.
  const proof = { 'x-vrd-migration-proof': 'a'.repeat(64) }
  // The 25 entries are meant to exceed one page of old results, so that the cursor is used below.
  const executionHistory = Array.from({ length: 25 }, (_, index) => ({ id: `${index}`, summary: '完成' }))
  const old = { installation_id: 'here', node_id: host.id, legacy_plan_id: 'plan-1', source: { executionHistory } }
  const body = { ...old, config: agentConfig({ max_run_minutes: 1.5 }) }
  const { id, plan_id, source_hash } = await call('POST migrations', body, proof)
  // Importing the same plan again leads to the existing migration instead of a second one.
  expect((await call('POST migrations', body, proof)).id).toBe(id)
  const evidence = {
    legacy_quiesced: { scheduler_disabled: true, backup_sha256: source_hash },
    inflight_reconciled: { active_executions: 0, unknown_executions: 0 },
    server_owned: { automatic_v1: true, source_verified: true, unresolved_issues_paused: true },
  }
  // Proof and hash default to the right ones, so each refusal below changes just the stage, the
  // credential or the hash.
  const acknowledge = (stage: keyof typeof evidence, headers: Record<string, string> = proof, hash = source_hash) =>
    outcome(`POST migrations/${id}/ack`, { stage, source_hash: hash, evidence: evidence[stage] }, headers)

  expect(await act(plan_id, 'activate')).toBe('409 PLAN_MIGRATION_NOT_QUIESCED')
  expect(await acknowledge('inflight_reconciled')).toBe('409 PLAN_MIGRATION_STAGE_ORDER')
  expect(await acknowledge('legacy_quiesced', { 'x-vrd-migration-proof': 'b'.repeat(64) })).toBe(
    '403 PLAN_MIGRATION_FORBIDDEN',
  )
  // A wrong host token is refused without a plan code, unlike the wrong proof before it.
  expect(await acknowledge('legacy_quiesced', { 'x-vrd-host-token': 'b'.repeat(64) })).toBe('403')
  expect(await acknowledge('legacy_quiesced', proof, 'c'.repeat(64))).toBe('409 PLAN_MIGRATION_SOURCE_CHANGED')
  expect(await acknowledge('legacy_quiesced')).toBe('200')
  // The token of the plan's own computer is accepted in place of the proof.
  expect(await acknowledge('inflight_reconciled', { 'x-vrd-host-token': host.token })).toBe('200')
  // Two of the three stages are not enough. The refusal differs from the first one because the old
  // scheduler is by now reported as stopped.
  expect(await act(plan_id, 'activate')).toBe('409 PLAN_MIGRATION_HANDOFF_REQUIRED')
  expect(await acknowledge('server_owned')).toBe('200')
  expect(await act(plan_id, 'activate')).toBe('200')
  const newer = await call(`GET plans/${plan_id}/legacy-results`)
  const older = await call(`GET plans/${plan_id}/legacy-results?before=${newer.next_cursor}`)
  // The history was sent with ids 0 to 24 and comes back from 24 to 0, with no entry lost or
  // doubled where the pages meet.
  expect([...newer.items, ...older.items]).toEqual(executionHistory.toReversed())
})
