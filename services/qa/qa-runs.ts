import { randomInt } from 'node:crypto'
import type { Accounts } from '../account/accounts.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId, newSecret } from '../store/tokens.ts'

export interface QaRun {
  id: string
  /** Grows with the revocation. */
  generation: number
  /** The number under which the tester registers. */
  phone: string
  /** The account that a joined desktop is signed in to until then. */
  guestId: number
  stage: 'open' | 'closing' | 'closed' | 'destroyed'
  cleanupJobId: string | null
}

const environment = 'qa'
const selectRuns =
  'SELECT id, generation, phone, guest_id AS guestId, stage, cleanup_job_id AS cleanupJobId FROM qa_runs'

export const qaRunTables = `
  CREATE TABLE qa_runs (
    id TEXT PRIMARY KEY, generation INTEGER NOT NULL, phone TEXT NOT NULL UNIQUE,
    guest_id INTEGER NOT NULL REFERENCES accounts, stage TEXT NOT NULL, cleanup_job_id TEXT)`

interface QaRunsDependencies extends RecordDependencies {
  accounts: Accounts
}

/** Test runs. Each owns a phone number and the account that is registered with it. */
export class QaRuns {
  constructor(private readonly dependencies: QaRunsDependencies) {}

  open(): QaRun {
    const { database, accounts } = this.dependencies
    const id = newHexId()
    const guest = accounts.create({ phone: this.drawPhone(), password: newSecret(), nickname: '测试访客' })
    database.run("INSERT INTO qa_runs VALUES (?, 1, ?, ?, 'open', NULL)", id, this.drawPhone(), guest.id)
    return this.read(id)
  }

  read(id: string): QaRun {
    const run = this.dependencies.database.find<QaRun>(`${selectRuns} WHERE id = ?`, id)
    if (!run) throw new HttpRefusal(404, 'QA_RUN_NOT_FOUND', 'There is no such run')
    return run
  }

  list(): QaRun[] {
    return this.dependencies.database.all(`${selectRuns} ORDER BY rowid DESC`)
  }

  /** The run stays `closing` until each of its desktops has reported that it has stopped. */
  revoke(id: string): void {
    const sql = "UPDATE qa_runs SET stage = 'closing', generation = generation + 1 WHERE id = ? AND stage = 'open'"
    this.dependencies.database.run(sql, id)
  }

  close(id: string): void {
    const sql = "UPDATE qa_runs SET stage = 'closed' WHERE id = ? AND stage = 'closing'"
    if (this.dependencies.database.run(sql, id)) this.disableAccounts(this.read(id))
  }

  destroy(id: string): void {
    this.revoke(id)
    const sql = "UPDATE qa_runs SET stage = 'destroyed', cleanup_job_id = ? WHERE id = ? AND stage != 'destroyed'"
    if (this.dependencies.database.run(sql, newHexId(), id)) this.disableAccounts(this.read(id))
  }

  findTesterId({ phone }: QaRun): number | undefined {
    return this.dependencies.accounts.findByPhone(phone)?.id
  }

  /** By these claims of its token a desktop tells which revocation concerns it. Other accounts have none. */
  tokenClaims(accountId: number): object {
    const { database, accounts } = this.dependencies
    const sql = `${selectRuns} WHERE guest_id = ? OR phone = ?`
    const run = database.find<QaRun>(sql, accountId, accounts.read(accountId).phone)
    return run ? { qa_environment: environment, qa_run: run.id, qa_generation: run.generation } : {}
  }

  record(run: QaRun) {
    const testerId = this.findTesterId(run)
    // Registering does all of these in one transaction.
    const registration = { status: testerId ? 'succeeded' : 'pending' }
    const openState = testerId ? 'registered' : 'prepared'
    return {
      id: run.id,
      environment_id: environment,
      generation: run.generation,
      state: run.stage === 'open' ? openState : run.stage,
      phone: run.phone,
      accounts: testerId ? [{ user_id: testerId }] : [],
      initialization: {
        account: registration,
        agreements: registration,
        benefit: registration,
        principal: registration,
      },
    }
  }

  private disableAccounts(run: QaRun): void {
    for (const id of [run.guestId, this.findTesterId(run)]) {
      if (id) this.dependencies.accounts.setDisabled(id, true)
    }
  }

  private drawPhone(): string {
    const phone = `199${String(randomInt(100_000_000)).padStart(8, '0')}`
    return this.dependencies.accounts.findByPhone(phone) ? this.drawPhone() : phone
  }
}
