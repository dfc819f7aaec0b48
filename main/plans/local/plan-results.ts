import { type LocalPlan, type LocalRunStatus, type PlanResult, planHistoryLimit } from '../../../common/plans/index.ts'

export const startFailed = '本地执行启动失败'

function runStatusOf({ status }: Pick<PlanResult, 'status'>): LocalRunStatus {
  if (status === 'missing') return 'waiting_result'
  return status === 'success' ? status : 'failed'
}

/** How a run ends whose agent has reported nothing. */
export function unreportedStatus({ resultRequired }: LocalPlan, hasCompleted: boolean) {
  if (!hasCompleted) return 'failed'
  return resultRequired ? 'missing' : 'success'
}

/** What changes in a plan whose run has ended with this result. */
export function markersAfter({ executionHistory }: LocalPlan, result: PlanResult) {
  return {
    lastRunStatus: runStatusOf(result),
    latestResult: result,
    executionHistory: [...executionHistory, result].slice(-planHistoryLimit),
  }
}

export function addResult(plan: LocalPlan, result: PlanResult): void {
  Object.assign(plan, markersAfter(plan, result))
  if (result.status === 'success' && plan.repeat === 'once') plan.status = 'done'
}
