/*
 * Keeps suggested plan configs in the database until somebody confirms or cancels them, or their
 * time runs out. A config is checked when it is proposed and again when it is confirmed, because
 * `Plans.create` does the actual making. Expiry is never written to the row: it is worked out at
 * each reading from the stored time.
 */
import { minuteMs } from '../store/durations.ts'
import { newHexId } from '../store/tokens.ts'
import type { PlanConfig } from './config/plan-config.ts'
import type { Plans } from './plans.ts'
import type { PlanRecords } from './records/records.ts'
import { refusal } from './refusals.ts'
import { unixSeconds } from './views.ts'

interface ProposalRow {
  id: string
  config: string
  /**
   * In milliseconds, unlike the field of the same name in the view, which is in Unix seconds.
   */
  expires_at: number
  state: 'pending' | 'confirmed' | 'cancelled'
  plan_id: string | null
}

/**
 * The last millisecond still counts: a proposal made at 09:00:00.000 can be confirmed at
 * 09:10:00.000 and has expired one millisecond later. `listPending` and `viewOf` must agree on
 * this limit.
 */
const lifetimeMs = 10 * minuteMs

const refusalsWhen = {
  expired: 'PLAN_PROPOSAL_EXPIRED',
  cancelled: 'PLAN_PROPOSAL_CANCELLED',
  confirmed: 'PLAN_ALREADY_CREATED',
} as const

/** Plans that the agent would like to make. Only the user's decision makes one. */
export class Proposals {
  constructor(
    private readonly records: PlanRecords,
    private readonly plans: Plans,
  ) {}

  propose(accountId: number, config: PlanConfig) {
    const { database, revisions, now } = this.records
    this.plans.check(accountId, config)
    const id = newHexId()
    const sql = 'INSERT INTO plan_proposals (id, account_id, config, expires_at) VALUES (?, ?, ?, ?)'
    database.run(sql, id, accountId, JSON.stringify(config), now() + lifetimeMs)
    revisions.raise(accountId)
    return this.read(accountId, id)
  }

  read(accountId: number, id: string) {
    const sql = 'SELECT * FROM plan_proposals WHERE account_id = ? AND id = ?'
    const row = this.records.database.find<ProposalRow>(sql, accountId, id)
    if (!row) throw refusal('PLAN_PROPOSAL_NOT_FOUND')
    return this.viewOf(row)
  }

  listPending(accountId: number) {
    const sql = "SELECT * FROM plan_proposals WHERE account_id = ? AND state = 'pending' AND expires_at >= ?"
    return this.records.database.all<ProposalRow>(sql, accountId, this.records.now()).map(row => this.viewOf(row))
  }

  /** The card and the page name their operations differently, so the same decision may come under two ids. */
  decide(accountId: number, id: string, decision: 'confirm' | 'cancel') {
    const { database, revisions } = this.records
    const proposal = this.read(accountId, id)
    const state = decision === 'confirm' ? 'confirmed' : 'cancelled'
    // Repeating a decision returns the stored proposal and makes no second plan. Only the opposite
    // decision, or one on an expired proposal, is refused below.
    if (proposal.state === state) return proposal
    if (proposal.state !== 'pending') throw refusal(refusalsWhen[proposal.state])
    // Comes before the update, so if the config no longer passes its check, the error leaves the
    // proposal pending.
    const planId = decision === 'confirm' ? this.plans.create(accountId, proposal.config).id : null
    database.run('UPDATE plan_proposals SET state = ?, plan_id = ? WHERE id = ?', state, planId, id)
    revisions.raise(accountId)
    return this.read(accountId, id)
  }

  private viewOf({ id, config, expires_at, state, plan_id }: ProposalRow) {
    return {
      id,
      config: JSON.parse(config) as PlanConfig,
      expires_at: unixSeconds(expires_at),
      state: state === 'pending' && expires_at < this.records.now() ? ('expired' as const) : state,
      plan_id: plan_id ?? undefined,
    }
  }
}
