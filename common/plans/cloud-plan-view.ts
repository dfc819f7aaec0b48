import type { CloudPlan, PlanTarget } from './cloud-records.ts'
import { planExecutionLabel } from './plan-targets.ts'

/** A cloud plan or proposal in the words of a local plan's summary, for the agent and the proposal card. */
export type CloudPlanView = ReturnType<typeof toPlanView>

export function toPlanView(
  { id, config, latest_run }: Pick<CloudPlan, 'id' | 'config' | 'latest_run'>,
  targets: readonly PlanTarget[] = [],
) {
  const { title, type, note, status, schedule, session_policy, execution_target } = config
  return {
    id,
    title,
    type,
    note,
    status,
    date: schedule.start_date,
    time: schedule.local_time?.slice(0, 5),
    repeat: schedule.repeat,
    trigger: schedule.trigger,
    scheduleMode: schedule.mode,
    endDate: schedule.end_date,
    endTime: schedule.end_time,
    intervalMinutes: schedule.interval_minutes,
    timeZone: schedule.time_zone,
    duration: config.max_run_minutes,
    projectId: execution_target?.project_id,
    sessionId: session_policy.session_id,
    sessionTarget: session_policy.mode === 'existing' ? 'existing' : 'new',
    resultRequired: config.result_required,
    executionTarget: execution_target,
    executionLabel: targets.length > 0 ? planExecutionLabel(config, targets) : undefined,
    associationCount: config.associations.length,
    lastRunStatus: latest_run?.state,
    latestResult: latest_run?.latest_result,
  }
}
