/*
 * Builds valid plans, runs, computers and configurations for tests, which pass in just the fields
 * they care about. Those fields are spread last and so win over the defaults.
 */
import { type CloudPlanConfig, type CloudPlanSchedule, defaultCloudPlanConfig } from './cloud-plan-config.ts'
import type { CloudPlan, CloudPlanRun, PlanTarget } from './cloud-records.ts'
import type { LocalPlan } from './local-plan.ts'

export type ConfigFields = Partial<Omit<CloudPlanConfig, 'schedule'>> & { schedule?: Partial<CloudPlanSchedule> }

export function aPlanConfig({ schedule, ...fields }: ConfigFields = {}): CloudPlanConfig {
  const defaults = defaultCloudPlanConfig()
  // The schedule is merged on its own. Otherwise a partial one, such as a lone `repeat`, would
  // replace all the default schedule fields.
  return { ...defaults, title: '传代细胞', ...fields, schedule: { ...defaults.schedule, ...schedule } }
}

export function aCloudPlan(config: ConfigFields = {}, fields: Partial<CloudPlan> = {}): CloudPlan {
  // The same id as the `plan_id` in `aPlanRun`, so a default run belongs to a default plan.
  return { id: 'a'.repeat(32), revision: 1, config: aPlanConfig(config), ...fields }
}

export function aPlanRun(fields: Partial<CloudPlanRun> = {}): CloudPlanRun {
  // `success` is a finished state, which makes the run's result editable by default.
  return { id: 'b'.repeat(32), plan_id: 'a'.repeat(32), state: 'success', created_at: 1, result_revision: 1, ...fields }
}

export function aPlanTarget(fields: Partial<PlanTarget> = {}): PlanTarget {
  const projects = [{ id: 'project', name: '培养箱', archived: false }]
  return {
    kind: 'desktop',
    id: 'node',
    name: '实验台',
    state: 'ready',
    plans_v1: true,
    projects,
    sessions: [],
    ...fields,
  }
}

/** An active agent plan for every day at nine, from Monday 3 March 2025. */
export function aLocalPlan(fields: Partial<LocalPlan> = {}): LocalPlan {
  // The other tests' dates are counted from these defaults, so changing the start or the time
  // shifts what is due.
  return {
    id: 'plan-1',
    type: 'agent',
    title: '汇总培养箱日志',
    note: '汇总昨天的日志',
    date: '2025-03-03',
    time: '09:00',
    duration: 60,
    scheduleMode: 'point',
    repeat: 'daily',
    trigger: 'time',
    status: 'active',
    sessionTarget: 'new',
    projectId: 'project',
    associations: [],
    resultRequired: true,
    executionHistory: [],
    logs: [],
    ...fields,
  }
}
