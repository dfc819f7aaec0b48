import type { Database } from '../../store/database.ts'
import { newHexId } from '../../store/tokens.ts'
import type { Plan } from './plan-store.ts'
import type { Revisions } from './revisions.ts'

export interface Occurrence {
  id: string
  planId: string
  scheduledAt: number
}

/** An occurrence has a run, whose state it shows, or a state of its own. */
export type Outcome = { runId: string } | { state: string; reason?: string; waitsUntil?: number }

export interface ListedOccurrence {
  id: string
  scheduledAt: number
  state: string
  reason: string | null
  runId: string | null
}

const waiting = `
  SELECT id, plan_id AS planId, scheduled_at AS scheduledAt, waits_until AS waitsUntil
  FROM plan_occurrences INDEXED BY waiting_occurrences WHERE waits_until IS NOT NULL`

/** Each time that a plan came round, whatever became of it. */
export class OccurrenceStore {
  constructor(private readonly dependencies: { database: Database; revisions: Revisions }) {}

  /** Returns nothing when this cause has had its occurrence, as after the clock was set back. */
  add(plan: Plan, cause: string, scheduledAt: number): Occurrence | undefined {
    const id = newHexId()
    const sql = 'INSERT OR IGNORE INTO plan_occurrences (id, plan_id, cause, scheduled_at) VALUES (?, ?, ?, ?)'
    return this.dependencies.database.run(sql, id, plan.id, cause, scheduledAt)
      ? { id, planId: plan.id, scheduledAt }
      : undefined
  }

  settle(plan: Plan, { id }: Occurrence, outcome: Outcome): void {
    const values =
      'runId' in outcome
        ? [outcome.runId, null, null, null]
        : [null, outcome.state, outcome.reason ?? null, outcome.waitsUntil ?? null]
    const sql = 'UPDATE plan_occurrences SET run_id = ?, state = ?, reason = ?, waits_until = ? WHERE id = ?'
    this.dependencies.database.run(sql, ...values, id)
    this.dependencies.revisions.raise(plan.accountId)
  }

  /** For a to-do that is ticked off. */
  completeAll(plan: Plan): void {
    this.dependencies.database.run(
      "UPDATE plan_occurrences SET state = 'done' WHERE plan_id = ? AND state = 'pending'",
      plan.id,
    )
  }

  /** Those whose time has come and whose condition hasn't, oldest first. */
  waitingOf(plan: Plan): (Occurrence & { waitsUntil: number })[] {
    return this.dependencies.database.all(`${waiting} AND plan_id = ? ORDER BY waits_until`, plan.id)
  }

  findLongestWaiting(): (Occurrence & { waitsUntil: number }) | undefined {
    return this.dependencies.database.find(`${waiting} ORDER BY waits_until LIMIT 1`)
  }

  /** Returns false when the plan has had this event. */
  takeEvent(plan: Plan, eventId: string): boolean {
    return this.dependencies.database.run('INSERT OR IGNORE INTO plan_used_events VALUES (?, ?)', plan.id, eventId)
  }

  /** Newest first. */
  list(planId: string, limit: number): ListedOccurrence[] {
    const sql = `
      SELECT it.id, scheduled_at AS scheduledAt, run_id AS runId,
        coalesce(record ->> 'state', state) AS state, coalesce(record ->> 'reason', reason) AS reason
      FROM plan_occurrences it LEFT JOIN plan_runs ON plan_runs.id = run_id
      WHERE it.plan_id = ? ORDER BY scheduled_at DESC LIMIT ?`
    return this.dependencies.database.all(sql, planId, limit)
  }
}
