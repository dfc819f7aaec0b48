/*
 * Reduces local plans and their results to what may be shown outside the store. Lists and contents
 * are replaced by counts, metric names and the last ten results.
 */
import type { LocalPlan, PlanResult } from './local-plan.ts'

export type PlanResultSummary = Omit<PlanResult, 'detail' | 'artifacts' | 'metrics'> & {
  artifactCount: number
  metricKeys: string[]
}

type KeptPrivate = 'target' | 'lastOccurrenceKey' | 'eventMatchedAt' | 'associations' | 'executionHistory' | 'logs'

/** What the agent and the window get to see of a local plan: no logs, associations or result details. */
export type PlanSummary = Omit<LocalPlan, KeptPrivate | 'latestResult'> & {
  latestResult?: PlanResultSummary
  /** Oldest first. */
  recentResults: PlanResultSummary[]
  associationCount: number
}

export function summarizePlanRun(result: PlanResult): PlanResultSummary {
  // Fields are picked by name, so one added to `PlanResult` stays out until it is listed here.
  const { id, runId, status, summary, startedAt, finishedAt, sessionId, reportedBy, reportedAt } = result
  return {
    id,
    runId,
    status,
    summary,
    startedAt,
    finishedAt,
    sessionId,
    reportedBy,
    reportedAt,
    artifactCount: result.artifacts?.length ?? 0,
    metricKeys: Object.keys(result.metrics ?? {}).slice(0, 50),
  }
}

export function summarizePlan(plan: LocalPlan): PlanSummary {
  // Here it is the other way round: whatever isn't taken out lands in `shown`. A new private field
  // of `LocalPlan` has to be added both here and to `KeptPrivate`.
  const { target, lastOccurrenceKey, eventMatchedAt, associations, executionHistory, logs, latestResult, ...shown } =
    plan
  return {
    ...shown,
    sessionId: plan.sessionId ?? plan.lastRunSessionId,
    latestResult: latestResult && summarizePlanRun(latestResult),
    recentResults: executionHistory.slice(-10).map(summarizePlanRun),
    associationCount: associations.length,
  }
}
