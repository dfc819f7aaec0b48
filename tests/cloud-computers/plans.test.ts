import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aPlanConfig } from '../../common/plans/plans.fixture.ts'
import type { PlanConfig } from '../../services/plans/config/plan-config.ts'
import { TestComputer } from '../support/services/cloud-computer.ts'
import { startServices } from '../support/services.ts'

test('a plan starts a stopped computer only with current consent, and stops only what it has started', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const { planner, computers } = services.office
  const { plans, runs, runStore, targets } = planner
  const execution_target = { kind: 'cloud_computer', target_id: computer.id, project_id: computer.projectId } as const
  await expect
    .poll(() => targets.find(services.trial.id, execution_target)?.projects, { timeout: 50_000 })
    .toHaveLength(1)
  async function run(fields: Partial<PlanConfig>, outcome: object) {
    const automatic = {
      cloud_start_policy: 'automatic',
      stop_after_run: true,
      billing_consent: computer.consent,
    } as const
    const config = aPlanConfig({
      type: 'agent',
      status: 'active',
      note: '分析表格',
      execution_target,
      ...automatic,
      ...fields,
      schedule: { start_date: '2099-01-01', local_time: '09:00' },
    })
    const { id } = runs.openNow(plans.create(services.trial.id, config as PlanConfig))
    await expect.poll(() => runStore.find(id), { timeout: 50_000 }).toMatchObject(outcome)
    runs.cancel(runStore.readOwn(services.trial.id, id))
  }

  await run({}, { state: 'success' })
  expect(computer.record.state).toBe('ready')
  expect(await computer.operate('project.archive', { session_id: undefined, expected_revision: 0 })).toEqual({
    refused: 'PROJECT_ACTIVE_PLAN',
  })
  await computer.power('stop')

  const billing_consent = computer.consent
  computers.tariff.revise()
  for (const fields of [{ cloud_start_policy: 'manual' as const }, { billing_consent }])
    await run(fields, { reason: 'PLAN_COMPUTER_OFFLINE' })
  expect(computer.record).toMatchObject({ state: 'stopped', epoch: 1 })

  await run({}, { state: 'success', result: { summary: expect.stringContaining('图和报告已写入') } })
  await computer.untilState('stopped')
  expect(await readFile(join(computer.folder, '演示结果-2/report.md'), 'utf8')).toContain('# 数据概览')
})
