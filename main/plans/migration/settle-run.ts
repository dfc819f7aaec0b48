import { isFinalStatus } from '../../../common/conversation/index.ts'
import { type LocalPlan, normalizeScheduledPlan, type PlanResult } from '../../../common/plans/index.ts'
import type { RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { markersAfter, unreportedStatus } from '../local/plan-results.ts'
import type { WorkspaceDependencies } from '../local/plan-workspace.ts'
import { ScheduledPlans } from '../scheduler/scheduled-plans.ts'
import { type StoredPlan, storedPlansOf } from './stored-plans.ts'

export type SessionState = Pick<
  RemoteSessionSnapshot,
  'project_id' | 'turn_id' | 'approval_count' | 'waiting_input' | 'status' | 'treeStatus' | 'turnTimings'
>

export interface SettleDependencies extends WorkspaceDependencies {
  clock: Clock
  readSession(sessionId: string, isLive: () => boolean): Promise<SessionState>
}

const busyStatuses = ['running', 'starting', 'stopping', 'waiting_input', 'children_running']

/** Gives a plan that is marked as running the end of its run. Returns null while that isn't over, or can't be told. */
export async function reconcileMigration(dependencies: SettleDependencies, owner: string, stored: StoredPlan) {
  if (stored.lastRunStatus !== 'running') return stored
  const plan = normalizeScheduledPlan(stored)
  const sessionId = plan?.lastRunSessionId
  if (!sessionId || !plan.projectId || !plan.lastRunAt) return null
  const plans = new ScheduledPlans(dependencies, owner)
  const end = findEnd(plan, await dependencies.readSession(sessionId, plans.isCurrent))
  plans.check()
  if (!end) return null

  const status = unreportedStatus(plan, end.hasCompleted)
  const result: PlanResult = {
    ...{ id: `migration-result-${plan.id}`, runId: sessionId, sessionId, status, reportedBy: 'system' },
    summary: status === 'missing' ? '原任务已结束，结果尚未回填。' : '已核对原任务的结束状态。',
    finishedAt: new Date(end.at).toISOString(),
    reportedAt: new Date(dependencies.clock.now()).toISOString(),
  }
  return dependencies.drafts.updatePlans<StoredPlan | null>(workspace => {
    const all = storedPlansOf(workspace)
    const current = all.find(({ id }) => id === stored.id)
    if (current?.lastRunSessionId !== sessionId) return { result: null }
    if (current.lastRunStatus !== 'running') return { result: current }
    Object.assign(current, markersAfter(normalizeScheduledPlan(current) ?? plan, result))
    return { value: { ...fieldsOf(workspace), plans: all }, result: current }
  }, owner)
}

function findEnd({ projectId, lastRunAt = '' }: LocalPlan, session: SessionState) {
  const { project_id, turn_id, approval_count, waiting_input, status, treeStatus = status } = session
  if (project_id !== projectId || turn_id || approval_count > 0 || waiting_input || busyStatuses.includes(treeStatus)) {
    return undefined
  }
  // A turn's end is known only to the second, and may fall into the one in which the run began.
  const startedAt = Math.floor(Date.parse(lastRunAt) / 1000) * 1000
  const ends = Object.values(session.turnTimings).flatMap(({ status, completedAt: at }) =>
    isFinalStatus(status) && at && at >= startedAt ? { at, hasCompleted: status === 'completed' } : [],
  )
  return ends.sort((one, other) => other.at - one.at)[0]
}
