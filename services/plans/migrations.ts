/*
 * Takes over plans from a desktop installation and keeps their original source beside the new
 * plan. An import adds a paused plan and a migration row; acknowledgements then move the row
 * through the stages one at a time. Both check a credential and the hash of the source, so a
 * handover can't go on with another source than the one imported. The kept source also supplies
 * the old results, page by page.
 */
import * as v from 'valibot'
import { newHexId, sha256 } from '../store/tokens.ts'
import type { Plans } from './plans.ts'
import type { Page } from './records/page.ts'
import type { Plan } from './records/plan-store.ts'
import type { PlanRecords } from './records/records.ts'
import { refusal } from './refusals.ts'
import type { Acknowledgement, PlanImport } from './schemas.ts'

interface MigrationRow {
  id: string
  plan_id: string
  node_id: string | null
  proof_hash: string
  source: string
  source_hash: string
  state: string
}

export type Credential = { proof: string } | { hostToken: string }

/**
 * The order is the rule: acknowledge compares positions in this list.
 */
const stages = ['imported_inactive', 'legacy_quiesced', 'inflight_reconciled', 'server_owned']
const resultsPerPage = 20

/**
 * Anything that isn't an array, a missing history included, reads as an empty one.
 */
const oldResults = v.fallback(v.array(v.unknown()), [])
const maybeText = v.nullish(v.string())
// One result that the window can't read would cost it the whole page.
const oldResult = v.looseObject({
  id: v.string(),
  summary: v.string(),
  status: maybeText,
  detail: maybeText,
  finishedAt: maybeText,
  reportedAt: maybeText,
})

/** Plans that come from a desktop's own store. Each is handed over in stages, and keeps what it was. */
export class Migrations {
  constructor(
    private readonly records: PlanRecords,
    private readonly plans: Plans,
  ) {}

  /**
   * Can be repeated: the same installation and old plan id give back the row made the first time,
   * provided that the proof and the source are unchanged.
   */
  import(accountId: number, proof: string, { installation_id, legacy_plan_id, node_id, source, config }: PlanImport) {
    const { database } = this.records
    const key = [accountId, installation_id, legacy_plan_id]
    // The hash is taken over this text, so the same fields in another order count as a changed
    // source.
    const text = JSON.stringify(source)
    const sql = 'SELECT * FROM plan_migrations WHERE account_id = ? AND installation_id = ? AND legacy_plan_id = ?'
    const known = database.find<MigrationRow>(sql, ...key)
    if (known) {
      // Checked before the hashes are compared, so a caller without the proof doesn't learn
      // whether the source differs.
      this.authenticate(accountId, known, { proof })
      if (known.source_hash !== sha256(text)) throw refusal('PLAN_MIGRATION_SOURCE_CHANGED')
      return viewOf(known)
    }
    // Made before the plan, because the plan is given this id and the row below needs the plan's.
    const id = newHexId()
    // Paused whatever the imported config says, since the handover has only begun.
    const plan = this.plans.add(accountId, { ...config, status: 'paused' }, id)
    const insert = `
      INSERT INTO plan_migrations
        (account_id, installation_id, legacy_plan_id, id, plan_id, node_id, proof_hash, source, source_hash, state)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'imported_inactive')`
    // Only the hash of the proof is stored, which is enough to check it later.
    database.run(insert, ...key, id, plan.id, node_id, sha256(proof), text, sha256(text))
    return viewOf(this.read(accountId, id))
  }

  acknowledge(accountId: number, id: string, credential: Credential, { stage, source_hash }: Acknowledgement) {
    const row = this.read(accountId, id)
    this.authenticate(accountId, row, credential)
    if (source_hash !== row.source_hash) throw refusal('PLAN_MIGRATION_SOURCE_CHANGED')
    // From imported_inactive, legacy_quiesced is a step of 1 and is stored, while
    // inflight_reconciled is a step of 2 and is refused. A stage already reached gives 0 or less
    // and changes nothing, so an acknowledgement can be sent again.
    const step = stages.indexOf(stage) - stages.indexOf(row.state)
    if (step > 1) throw refusal('PLAN_MIGRATION_STAGE_ORDER')
    if (step === 1) this.records.database.run('UPDATE plan_migrations SET state = ? WHERE id = ?', stage, id)
    return viewOf(this.read(accountId, id))
  }

  list(accountId: number) {
    const sql = 'SELECT * FROM plan_migrations WHERE account_id = ? ORDER BY rowid'
    return this.records.database.all<MigrationRow>(sql, accountId).map(viewOf)
  }

  sourceOf(accountId: number, id: string): { source: Record<string, unknown>; source_hash: string } {
    const { source, source_hash } = this.read(accountId, id)
    return { source: JSON.parse(source), source_hash }
  }

  /** Newest first. The cursor is the place of the last one shown. */
  resultsOf({ accountId, migrationId }: Plan, before?: number): Page<unknown> {
    // A plan that wasn't imported has no source and gets an empty page.
    const { executionHistory, latestResult } = migrationId ? this.sourceOf(accountId, migrationId).source : {}
    const results = v.parse(oldResults, executionHistory).filter(it => v.is(oldResult, it))
    // The latest result may be missing from the history. It goes last, as the newest, unless its
    // id is there already.
    if (v.is(oldResult, latestResult) && !results.some(({ id }) => id === latestResult.id)) results.push(latestResult)
    // Places count from the oldest result. Of 45, the first page shows 44 down to 25 with cursor
    // 25, the next 24 down to 5 with cursor 5, and the last 4 down to 0 with none. A cursor beyond
    // the end is brought back to it.
    const end = Math.min(before ?? results.length, results.length)
    const start = Math.max(0, end - resultsPerPage)
    return { items: results.slice(start, end).reverse(), next_cursor: start > 0 ? String(start) : null }
  }

  private read(accountId: number, id: string): MigrationRow {
    // The account is part of the search, so another account's migration looks the same as one that
    // doesn't exist.
    const sql = 'SELECT * FROM plan_migrations WHERE account_id = ? AND id = ?'
    const row = this.records.database.find<MigrationRow>(sql, accountId, id)
    if (!row) throw refusal('PLAN_MIGRATION_NOT_FOUND')
    return row
  }

  /** The installation that imported the plan has the proof; without it, only that computer's host token will do. */
  private authenticate(accountId: number, { proof_hash, node_id }: MigrationRow, credential: Credential): void {
    // A host token for a row without a node falls through to the refusal. The result of the
    // relay's check isn't looked at, so a wrong token has to make that call throw.
    if ('hostToken' in credential && node_id)
      this.records.relay.hosts.authenticate(accountId, node_id, credential.hostToken)
    else if (!('proof' in credential) || sha256(credential.proof) !== proof_hash)
      throw refusal('PLAN_MIGRATION_FORBIDDEN')
  }
}

/**
 * Leaves out the source and the hash of the proof, which callers of this class shouldn't get with
 * every row.
 */
function viewOf({ id, plan_id, state, source_hash }: MigrationRow) {
  return { id, plan_id, state, source_hash }
}
