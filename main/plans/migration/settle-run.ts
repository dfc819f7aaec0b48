import { isFinalStatus } from '../../../common/conversation/index.ts'
import { type LocalPlan, normalizeScheduledPlan, type PlanResult } from '../../../common/plans/index.ts'
import type { RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { markersAfter, startFailed, unreportedStatus } from '../local/plan-results.ts'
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

type RunEnd = Pick<PlanResult, 'runId' | 'sessionId' | 'status' | 'summary' | 'finishedAt'>

/** Gives a plan that is marked as running the end of its run. Returns null while that isn't over, or can't be told. */
export async function reconcileMigration(dependencies: SettleDependencies, owner: string, stored: StoredPlan) {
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
    const current = all.find(({ id }) => id === stored.id)
    if (!current || current.lastRunSessionId !== stored.lastRunSessionId) return { result: null }
    if (current.lastRunStatus !== 'running') return { result: current }
    Object.assign(current, markersAfter(normalizeScheduledPlan(current) ?? plan, result))
    return { value: { ...fieldsOf(workspace), plans: all }, result: current }
  }, owner)
}

/** The process that began this run ended before it had a session. The scheduler is off now, so none will come. */
function brokenStart({ id, activeExecutionId }: LocalPlan): RunEnd {
  return { runId: activeExecutionId ?? id, status: 'failed', summary: startFailed }
}

async function readEnd(
  dependencies: SettleDependencies,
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

/** When the run's turn ended, as far as its session shows. */
export async function findRunEnd(
  { readSession }: Pick<SettleDependencies, 'readSession'>,
  plans: ScheduledPlans,
  plan: LocalPlan,
): Promise<{ at: number; hasCompleted: boolean } | undefined> {
  if (!plan.projectId || !plan.lastRunAt || !plan.lastRunSessionId) return undefined
  const session = await readSession(plan.lastRunSessionId, plans.isCurrent)
  plans.check()
  return findEnd(plan, session)
}

function findEnd({ projectId, lastRunAt = '' }: LocalPlan, session: SessionState) {
  const { project_id, turn_id, approval_count, waiting_input, status, treeStatus = status } = session
  if (project_id !== projectId || turn_id || approval_count > 0 || waiting_input || busyStatuses.includes(treeStatus)) {
    return undefined
  }
  // A turn's end is known only to the second, and may fall into the one in which the run began.
  const startedAt = Math.floor(Date.parse(lastRunAt) / 1000) * 1000
  const ends = Object.values(session.turnTimings).flatMap(({ status, ...turn }) => {
    // One that was cut off together with its process has no end of its own.
    const at = turn.completedAt ?? turn.startedAt
    return isFinalStatus(status) && at && at >= startedAt ? { at, hasCompleted: status === 'completed' } : []
  })
  return ends.sort((one, other) => other.at - one.at)[0]
}
