/*
 * Settles a run that is still marked as running before its plan is moved. The end is taken from
 * the session, or counted as a failed start where there was none, and is then written into the
 * workspace as a system result. `null` tells the caller to leave the plan for a later pass.
 */
import { type LocalPlan, normalizeScheduledPlan, type PlanResult } from '../../../common/plans/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { markersAfter, startFailed, unreportedStatus } from '../local/plan-results.ts'
import { findRunEnd, type RunEndDependencies } from '../scheduler/run-end.ts'
import { ScheduledPlans } from '../scheduler/scheduled-plans.ts'
import { type StoredPlan, storedPlansOf } from './stored-plans.ts'

type RunEnd = Pick<PlanResult, 'runId' | 'sessionId' | 'status' | 'summary' | 'finishedAt'>

/** Gives a plan that is marked as running the end of its run. Returns null while that isn't over, or can't be told. */
export async function reconcileMigration(dependencies: RunEndDependencies, owner: string, stored: StoredPlan) {
  if (stored.lastRunStatus !== 'running') return stored
  const plan = normalizeScheduledPlan(stored)
  if (!plan) return null
  const end = plan.lastRunSessionId
    ? await readEnd(dependencies, owner, plan, plan.lastRunSessionId)
    : brokenStart(plan)
  if (!end) return null

  const reportedAt = new Date(dependencies.clock.now()).toISOString()
  const result: PlanResult = { id: `migration-result-${plan.id}`, ...end, reportedBy: 'system', reportedAt }
  return dependencies.drafts.updatePlans<StoredPlan | null>(workspace => {
    const all = storedPlansOf(workspace)
    // Looked up again inside the update, because the plan may have changed while the session was
    // being read.
    const current = all.find(({ id }) => id === stored.id)
    // A plan that is gone or has another session by now doesn't get this end.
    if (!current || current.lastRunSessionId !== stored.lastRunSessionId) return { result: null }
    // The end was recorded in the meantime, so that version is used and no second result is added.
    if (current.lastRunStatus !== 'running') return { result: current }
    Object.assign(current, markersAfter(normalizeScheduledPlan(current) ?? plan, result))
    return { value: { ...fieldsOf(workspace), plans: all }, result: current }
  }, owner)
}

/** The process that began this run ended before it had a session. The scheduler is off now, so none will come. */
function brokenStart({ id, activeExecutionId }: LocalPlan): RunEnd {
  // Without an execution id the plan's own id stands in, so the result still has a `runId`.
  return { runId: activeExecutionId ?? id, status: 'failed', summary: startFailed }
}

async function readEnd(
  dependencies: RunEndDependencies,
  owner: string,
  plan: LocalPlan,
  sessionId: string,
): Promise<RunEnd | undefined> {
  const end = await findRunEnd(dependencies, new ScheduledPlans(dependencies, owner), plan)
  if (!end) return undefined
  const status = unreportedStatus(plan, end.hasCompleted)
  const summary = status === 'missing' ? '原任务已结束，结果尚未回填。' : '已核对原任务的结束状态。'
  return { runId: sessionId, sessionId, status, summary, finishedAt: new Date(end.at).toISOString() }
}
