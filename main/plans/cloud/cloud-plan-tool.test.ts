/*
 * Runs the agent's plan tools against the local services and checks what the agent gets back.
 * `anAgent` joins a signed-in account, the adapter and one fixed call context. The tests call the
 * tools by their short names, and go to the service directly where the user would decide.
 */
import { expect, test } from 'vitest'
import type { CloudPlanView, ProposalAnswer } from '../../../common/plans/index.ts'
import { faults } from '../../../tests/support/services.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { maxResultLength } from '../../agent/index.ts'
import { aCloudAccount } from '../cloud-account.fixture.ts'
import { cloudPlanAdapter } from './cloud-plan-tool.ts'

const wish = { title: '汇总', note: '汇总日志', project_id: 'lab', date: '2099-03-04', time: '09:00' }

async function anAgent() {
  const made = await aCloudAccount()
  const accountKey = () => made.account.accountKey()
  // The local adapter answers with a fixed word, which shows when a call was routed away from the
  // cloud.
  const adapter = cloudPlanAdapter({ ...made, accountKey, local: { execute: async () => 'local' } })
  // With constant ids, each call through `tool` looks like a repetition of the same call.
  const context = { owner: accountKey(), threadId: 'thread', turnId: 'turn', callId: 'call', check() {} }
  return { ...made, tool: (name: string, args: object) => adapter.execute(`vrd_local_plan_${name}`, args, context) }
}

test('a repeated call makes one proposal, which only the user’s decision makes a plan', async () => {
  const { service, tool } = await anAgent()
  const { proposalId, plan } = (await tool('create', { ...wish, confirm: true })) as ProposalAnswer<CloudPlanView>
  expect(plan.executionLabel).toBe('本地 · 实验台 / 培养箱')
  // The arguments differ from the first call's, but the ids of the context don't, so the same
  // proposal comes back.
  expect(await tool('create', wish)).toMatchObject({ proposalId })
  expect(await tool('create', { ...wish, proposal_id: proposalId, confirm: true })).toMatchObject({ proposalId })
  // `confirm: true` was sent twice and the proposal is still pending. Until there is a plan, the
  // proposal's own id serves as `planId`.
  expect(await service.proposalStatus(proposalId)).toEqual({ state: 'pending', planId: proposalId })

  const { id } = (await service.decision(proposalId, 'confirm')) as CloudPlanView
  expect(await service.proposalStatus(proposalId)).toEqual({ state: 'confirmed', planId: id })
  expect(await tool('get', { plan_id: id })).toMatchObject({ title: '汇总', time: '09:00', projectId: 'lab' })
  expect(await tool('list', { query: '日志' })).toMatchObject({
    items: [{ id }],
    execution_targets: [{ name: '实验台' }],
  })
  expect(await tool('list', { type: 'human' })).toMatchObject({ items: [] })
  // The query has 1 + 100 × 2 = 201 UTF-16 units, so a cut at 200 falls inside the last emoji.
  // `encodeURIComponent` would throw on the half left over.
  expect(await tool('list', { query: `x${'🧬'.repeat(100)}` })).toMatchObject({ items: [] })
  expect(await tool('record_result', {})).toBe('local')
})

test('each refusal reaches the agent with its code', async () => {
  const { services, tool } = await anAgent()
  const codeOf = async (name: string, args: object) => (await failureOf(tool(name, args))).split(' ', 2).join(' ')
  const { project_id, ...placeless } = wish
  expect(await codeOf('create', placeless)).toMatch(/^PLAN_TARGET_REQUIRED/)
  expect(await codeOf('create', { ...wish, trigger: 'event', predicate: 'turn' })).toMatch(/^PLAN_SOURCE_REQUIRED/)
  expect(await codeOf('create', { ...wish, project_id: 'gone' })).toMatch(/^PLAN_TARGET_UNAVAILABLE/)
  // A successful status with a body that doesn't fit the schema is a broken contract, not a
  // refusal.
  services.faults.next('GET /api/plans/v1/plans', faults.answerWith(200))
  expect(await codeOf('list', {})).toMatch(/PLANS_CONTRACT$/)
  // Comes last, because each cloud tool asks for the capabilities first and would stop there.
  services.office.switches.set('plans-off')
  expect(await codeOf('list', {})).toBe('PLANS_DISABLED 云端计划尚未开放。')
})

test('a computer with very many sessions doesn’t make the list too long for the agent', async () => {
  const { host, tool } = await anAgent()
  // The titles alone come to 300 × 200 = 60,000 characters. Fifty sessions keep 10,000 of them.
  for (let day = 0; day < 300; day++)
    host.publish('sessions', { id: `${day}`, title: '汇'.repeat(200), project_id: 'lab' })
  expect(JSON.stringify(await tool('list', {})).length).toBeLessThan(maxResultLength)
})
