import { isDeepStrictEqual } from 'node:util'
import type { Database } from '../../store/database.ts'
import type { Place } from '../config/plan-config.ts'
import { refusal } from '../refusals.ts'
import { newest, type Page, pageOf } from './page.ts'
import type { Revisions } from './revisions.ts'

const openStates = ['pending', 'waiting_target', 'dispatching', 'running', 'waiting_input', 'reconciling', 'cancelling']

export interface RunResult {
  status: string
  summary: string
  detail: string
  artifacts: unknown[]
}

export interface Run {
  id: string
  planId: string
  accountId: number
  state: string
  reason?: string
  createdAt: number
  /** It may start until then. */
  deadline: number
  place: Place
  /** Runs with the same key go on in one session. */
  sessionKey?: string
  sessionId?: string
  hasStartedComputer?: true
  /** Set once its operation is stored: the deadline plus the time that the run may take. */
  overdueAt?: number
  /** When its host said that it doesn't know what became of it, and the version of that host's runs then. */
  doubt?: { at: number; version: number }
  /** It counts as failed only because nothing was heard, so a late report still stands. */
  isGivenUp?: true
  cancelRequested: boolean
  result?: RunResult
  resultRevision: number
  isCorrected?: true
}

export const isOpen = ({ state }: Pick<Run, 'state'>) => openStates.includes(state)

const pageSize = 20

export class RunStore {
  constructor(private readonly dependencies: { database: Database; revisions: Revisions }) {}

  find(id: string): Run | undefined {
    return this.select('id = ?', id)[0]
  }

  readOwn(accountId: number, id: string): Run {
    const run = this.find(id)
    if (run?.accountId !== accountId) throw refusal('PLAN_RUN_NOT_FOUND')
    return run
  }

  findLatest(planId: string): Run | undefined {
    return this.select('plan_id = ? ORDER BY seq DESC LIMIT 1', planId)[0]
  }

  /** A plan has at most one, and then it is the latest. */
  findOpen(planId: string): Run | undefined {
    const run = this.findLatest(planId)
    return run && isOpen(run) ? run : undefined
  }

  /** The session in which the runs with this key have gone on so far. */
  findSharedSession({ planId, sessionKey }: Run): string | undefined {
    const [last] = this.select("plan_id = ? AND record ->> 'sessionId' NOTNULL ORDER BY seq DESC LIMIT 1", planId)
    return sessionKey && last?.sessionKey === sessionKey ? last.sessionId : undefined
  }

  /** Of all accounts, oldest first. */
  listOpen(): Run[] {
    return this.select('is_open').sort((a, b) => a.createdAt - b.createdAt)
  }

  countOpen(accountId: number): number {
    return this.dependencies.database.figure(
      'SELECT count(*) FROM plan_runs WHERE is_open AND account_id = ?',
      accountId,
    )
  }

  page(planId: string, before = newest): Page<Run> {
    const sql = 'SELECT seq, record FROM plan_runs WHERE plan_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?'
    return pageOf(this.dependencies.database.all(sql, planId, before, pageSize + 1), pageSize)
  }

  add(run: Run): void {
    const sql = 'INSERT INTO plan_runs (id, plan_id, account_id, is_open, record) VALUES (?, ?, ?, ?, ?)'
    this.dependencies.database.run(sql, run.id, run.planId, run.accountId, Number(isOpen(run)), JSON.stringify(run))
    this.dependencies.revisions.raise(run.accountId)
  }

  /** Writes nothing when the run is like that already. */
  change(run: Run, changes: Partial<Run>): Run {
    const next = { ...run, ...changes }
    if (Object.entries(changes).every(([name, value]) => isDeepStrictEqual(run[name as keyof Run], value))) return next
    const sql = 'UPDATE plan_runs SET is_open = ?, record = ? WHERE id = ?'
    this.dependencies.database.run(sql, Number(isOpen(next)), JSON.stringify(next), run.id)
    this.dependencies.revisions.raise(run.accountId)
    return next
  }

  private select(where: string, ...values: string[]): Run[] {
    const sql = `SELECT record FROM plan_runs WHERE ${where}`
    return this.dependencies.database.all<{ record: string }>(sql, ...values).map(({ record }) => JSON.parse(record))
  }
}
