/*
 * Stores each plan as one JSON record, with a few columns copied out of it for searching and
 * sorting. `save` is the single way in and rewrites those columns together with the record, while
 * reads go back to the JSON alone. Each save also raises the account's revision, so callers
 * needn't do that themselves.
 */
import type { Database } from '../../store/database.ts'
import { startsByItself } from '../config/config-rules.ts'
import type { PlanConfig } from '../config/plan-config.ts'
import { refusal } from '../refusals.ts'
import { newest, type Page, pageOf } from './page.ts'
import type { Revisions } from './revisions.ts'

/** Times are milliseconds since the epoch, here and in all records beside it. */
export interface Plan {
  id: string
  accountId: number
  /** Rises with each change of the config. */
  revision: number
  /** Rises when runs go elsewhere, or with other rights. */
  bindingRevision: number
  config: PlanConfig
  /** When it was activated, or its schedule last changed. Earlier events don't count. */
  armedAt: number
  /**
   * Absent when no time is left or the plan isn't active. `Plans.noteOutcome` relies on that to
   * tell that a one-time plan is over.
   */
  nextDueAt?: number
  /**
   * Points to a row of `plan_migrations`, whose state `Plans` consults before it lets the plan
   * become active.
   */
  migrationId?: string
  /** It stays for the sake of its runs. */
  isDeleted?: true
}

export interface PlanFilter {
  limit: number
  /**
   * The `seq` of the last plan on the page before, not a time.
   */
  before?: number
  query?: string
  status?: string
}

export class PlanStore {
  constructor(private readonly dependencies: { database: Database; revisions: Revisions }) {}

  /** Also a deleted one. */
  read(id: string): Plan {
    const [plan] = this.select('id = ?', id)
    if (!plan) throw refusal('PLAN_NOT_FOUND')
    return plan
  }

  readOwn(accountId: number, id: string, { evenDeleted = false } = {}): Plan {
    const plan = this.read(id)
    // Somebody else's plan gets the same refusal as a missing one, so the answer doesn't reveal
    // that it exists.
    if (plan.accountId !== accountId || (plan.isDeleted && !evenDeleted)) throw refusal('PLAN_NOT_FOUND')
    return plan
  }

  /** Newest first. */
  page(accountId: number, { limit, before = newest, query = '', status }: PlanFilter): Page<Plan> {
    const sql = `
      SELECT seq, record FROM plans WHERE account_id = ? AND status != 'deleted' AND seq < ?
      AND status = coalesce(?, status) AND instr(search_text, ?) ORDER BY seq DESC LIMIT ?`
    // A null status makes `coalesce` compare the column with itself, which matches every status.
    // The query is lowercased because `search_text` is. One extra row shows whether more follow:
    // with a limit of 20 and 21 rows found, the cursor is the `seq` of the 20th.
    const values = [accountId, before, status ?? null, query.trim().toLowerCase(), limit + 1]
    return pageOf(this.dependencies.database.all(sql, ...values), limit)
  }

  findDue(now: number): Plan | undefined {
    // Gives the same plan again until it is saved with a later due time or none, so a caller that
    // loops must move it on each time.
    return this.select('next_due_at <= ? ORDER BY next_due_at LIMIT 1', now)[0]
  }

  earliestDueAt(): number | undefined {
    return (
      this.dependencies.database.figure('SELECT min(next_due_at) FROM plans WHERE next_due_at IS NOT NULL') || undefined
    )
  }

  /** The plans that wait for a turn on this host. */
  watching(hostId: string): Plan[] {
    return this.select('watched_host_id = ?', hostId)
  }

  hasActivePlan(hostId: string, projectId: string): boolean {
    // Deleted plans drop out here, as their column says 'deleted' whatever the config says.
    const plans = this.select("status = 'active' AND record ->> '$.config.execution_target.target_id' = ?", hostId)
    return plans.some(({ config }) => startsByItself(config) && config.execution_target?.project_id === projectId)
  }

  save(plan: Plan): void {
    const { id, accountId, config, isDeleted, nextDueAt = null } = plan
    // A conflict leaves `seq` and `account_id` alone, so an edited plan keeps its place in the
    // list and cursors already handed out stay valid.
    const sql = `
      INSERT INTO plans (id, account_id, status, search_text, next_due_at, watched_host_id, record)
      VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET
        status = excluded.status, search_text = excluded.search_text, next_due_at = excluded.next_due_at,
        watched_host_id = excluded.watched_host_id, record = excluded.record`
    const searchText = `${config.title}\n${config.note}`.toLowerCase()
    const columns = [isDeleted ? 'deleted' : config.status, searchText, nextDueAt, watchedHostOf(plan) ?? null]
    this.dependencies.database.run(sql, id, accountId, ...columns, JSON.stringify(plan))
    this.dependencies.revisions.raise(accountId)
  }

  /**
   * `where` goes into the SQL as it is, so it must be fixed text; anything variable belongs in
   * `value`.
   */
  private select(where: string, value: string | number): Plan[] {
    const rows = this.dependencies.database.all<{ record: string }>(`SELECT record FROM plans WHERE ${where}`, value)
    return rows.map(({ record }) => JSON.parse(record))
  }
}

export function watchedHostOf({ config, isDeleted }: Plan): string | undefined {
  const { trigger, condition } = config.schedule
  // A condition that is met by confirmation has no turn on a host to wait for, and a purely timed
  // plan has no condition to watch.
  const watches = !isDeleted && startsByItself(config) && trigger !== 'time' && condition?.predicate !== 'confirmed'
  return watches ? condition?.source?.target_id : undefined
}
