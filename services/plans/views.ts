/*
 * Turns stored plans, runs and occurrences into the replies of the API, with snake_case names and
 * times in whole seconds instead of milliseconds. Optional values are left undefined, so that they
 * drop out of the JSON.
 */
import { secondMs } from '../store/durations.ts'
import { onlyTimeOf } from './config/schedule.ts'
import type { ListedOccurrence } from './records/occurrence-store.ts'
import type { Plan } from './records/plan-store.ts'
import type { Run } from './records/run-store.ts'

/**
 * Rounds down, so 1,999 ms becomes 1.
 */
export const unixSeconds = (ms: number) => Math.floor(ms / secondMs)

export function planView({ id, revision, config, nextDueAt, migrationId }: Plan, latestRun: Run | undefined) {
  // A to-do stays due until it is ticked off.
  const isOpenToDo = config.type === 'human' && config.status === 'active'
  // A stored due time comes first; the schedule is consulted only for an active to-do that has
  // none.
  const dueAt = nextDueAt ?? (isOpenToDo ? onlyTimeOf(config.schedule) : undefined)
  return {
    id,
    revision,
    config,
    next_due_at: dueAt && unixSeconds(dueAt),
    latest_run: latestRun && runView(latestRun),
    migration_id: migrationId,
  }
}

export function runView(run: Run) {
  return {
    id: run.id,
    plan_id: run.planId,
    state: run.state,
    created_at: unixSeconds(run.createdAt),
    session_id: run.sessionId,
    execution_target: run.place,
    latest_result: run.result,
    result_revision: run.resultRevision,
    reason: run.reason,
    cancel_requested: run.cancelRequested,
  }
}

export function occurrenceView({ id, scheduledAt, state, reason, runId }: ListedOccurrence) {
  // The store may give null for these two, which JSON would keep, so it is turned into undefined.
  return { id, scheduled_at: unixSeconds(scheduledAt), state, reason: reason ?? undefined, run_id: runId ?? undefined }
}
