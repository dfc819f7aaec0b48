/*
 * Runs cloud plans against a fake host, from delivery to the states that the catalogue shows. The
 * tests cover a reported result, a message that did not leave, a run that ended while nobody was
 * connected, and a run over its time. Reading the catalogue also reconciles open runs, so calling
 * `run` can itself move a run on.
 */
import { expect, test, vi } from 'vitest'
import type { PhoneOperation } from '../../../tests/support/services/phone.ts'
import { aHost } from '../host.fixture.ts'
import { cloudPlanResultAdapter } from './result-adapter.ts'

const ids = { plan_id: 'a'.repeat(32), execution_id: 'b'.repeat(32) }

async function aPlanHost() {
  const host = await aHost()
  // The host's clock counts milliseconds and the plan's expiry seconds, so this expires an hour
  // from now. One minute is the limit that the last test steps over.
  const limits = { binding_revision: 1, expires_at: host.world.now / 1000 + 3600, max_run_minutes: 1 }
  const plan_context = { ...ids, ...limits, result_required: true }
  const start = (change: Partial<PhoneOperation> = {}) =>
    host.deliver({ kind: 'plan.run', text: '汇总', permission: 'workspace', plan_context, ...change })
  return { ...host, start, run: async () => (await host.catalog('plan_runs'))[0] }
}

test('a run happens once, and ends as its own turn has reported', async () => {
  const { start, run, runtime, manager, catalog, turnsStarted } = await aPlanHost()
  const { session_id, turn_id } = (await start()).result
  // The second delivery has the same execution id under another operation id, which is a conflict
  // and not a repeat.
  expect(await start()).toMatchObject({ status: 'uncertain', result: { message: 'PLAN_IDEMPOTENCY_CONFLICT' } })
  expect(turnsStarted()).toBe(1)
  expect(await run()).toMatchObject({ state: 'running', session_id, turn_id })

  const call = { owner: 'alice', threadId: session_id, turnId: turn_id, callId: 'call', check() {} }
  const report = (caller: object, change = {}) =>
    cloudPlanResultAdapter(manager).execute(
      'vrd_local_plan_record_result',
      { ...ids, status: 'partial', summary: '缺两份', ...change },
      { ...call, ...caller },
    )
  await report({})
  // Each caller differs from the right one in a single field. Had one of them been accepted, the
  // final state below would be `success` instead of `partial`.
  for (const caller of [{ threadId: 'other' }, { turnId: 'other' }, { owner: 'bob' }]) {
    await expect(report(caller, { status: 'success' })).rejects.toThrow('PLAN_RESULT_SCOPE')
  }
  await expect(report({}, { plan_id: 'c'.repeat(32) })).rejects.toThrow('PLAN_RESULT_SCOPE')
  // The report alone does not finish the run; its state moves once the turn has ended.
  runtime.endTurn(session_id)
  await expect.poll(run).toMatchObject({ state: 'partial', summary: '缺两份' })
  expect(await catalog('plan_events')).toMatchObject([{ id: `${session_id}:${turn_id}`, status: 'completed' }])
})

test('a run whose message cannot have left has failed, and keeps no project from being archived', async () => {
  const { start, run, manager, projectId } = await aPlanHost()
  expect((await start({ permission: 'full', permission_confirmed: true })).status).toBe('rejected')
  expect((await start({ text: ' ' })).status).toBe('rejected')
  // Both refusals come before the run is recorded, so there is nothing to list.
  expect(await run()).toBeUndefined()
  // Here the run is recorded first and its send fails afterwards, so a failed run remains. The
  // last line passes because such a run is finished.
  await start({ session_id: 'deleted' })
  expect(await run()).toMatchObject({ state: 'failed' })
  await manager.assertProjectArchivable(projectId)
})

test('a run that ended unwatched is settled from the history, and its event is dropped after a month', async () => {
  const { start, run, runtime, manager, world, catalog, startRemoteTask } = await aPlanHost()
  const { session_id } = (await start()).result
  // The interrupt is answered without ending the turn, so the turn outlives the crash and the
  // close.
  runtime.handlers['turn/interrupt'] = () => ({})
  for (const client of runtime.clients) client.crash()
  await manager.close()
  expect(await run()).toMatchObject({ state: 'reconciling' })
  runtime.endTurn(session_id)
  expect(await run()).toMatchObject({ state: 'waiting_result' })

  // This task is no plan run, yet the end of its turn is noted as an event too.
  runtime.endTurn((await startRemoteTask()).session_id)
  await expect.poll(() => catalog('plan_events')).toHaveLength(1)
  world.now += 31 * 24 * 3600_000
  expect(await catalog('plan_events')).toEqual([])
})

test('a run that is over its time is stopped', async () => {
  const { start, run, world } = await aPlanHost()
  await start()
  // 60,000 ms is exactly the one minute allowed, and reaching the limit already counts as overdue.
  world.now += 60_000
  await vi.waitFor(async () => expect(await run()).toMatchObject({ state: 'cancelled' }), 20_000)
})
