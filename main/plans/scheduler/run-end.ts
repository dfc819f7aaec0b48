import { isFinalStatus } from '../../../common/conversation/index.ts'
import type { LocalPlan } from '../../../common/plans/index.ts'
import type { RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import type { WorkspaceDependencies } from '../local/plan-workspace.ts'
import type { ScheduledPlans } from './scheduled-plans.ts'

export type SessionState = Pick<
  RemoteSessionSnapshot,
  'project_id' | 'turn_id' | 'approval_count' | 'waiting_input' | 'status' | 'treeStatus' | 'turnTimings'
>

export interface RunEndDependencies extends WorkspaceDependencies {
  clock: Clock
  readSession(sessionId: string, isLive: () => boolean): Promise<SessionState>
}

const busyStatuses = ['running', 'starting', 'stopping', 'waiting_input', 'children_running']

/** When the run's turn ended, as far as its session shows. */
export async function findRunEnd(
  { readSession }: Pick<RunEndDependencies, 'readSession'>,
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
