import type { Ground } from '../ground.ts'
import { secondMs } from '../store/durations.ts'

interface BillingNotice {
  message: string
  /** Seconds since the epoch. */
  created_at: number
}

/** Notices about cloud computer billing. Each goes to the first of the account's devices that claims it. */
export class BillingNotices {
  constructor(private readonly ground: Ground) {
    ground.database.define(`
      CREATE TABLE IF NOT EXISTS billing_notices (
        account_id INTEGER NOT NULL REFERENCES accounts, message TEXT NOT NULL, created_at INTEGER NOT NULL)`)
  }

  add(accountId: number, message: string, createdAtMs = this.ground.now()): void {
    const sql = 'INSERT INTO billing_notices VALUES (?, ?, ?)'
    this.ground.database.run(sql, accountId, message, Math.floor(createdAtMs / secondMs))
  }

  claim(accountId: number): BillingNotice[] {
    const { database, noteEffect } = this.ground
    const unclaimed = 'FROM billing_notices WHERE account_id = ?'
    const notices = database.all<BillingNotice>(`SELECT message, created_at ${unclaimed} ORDER BY rowid`, accountId)
    database.run(`DELETE ${unclaimed}`, accountId)
    for (const { message } of notices) noteEffect({ name: 'billing-notice.claimed', accountId, detail: message })
    return notices
  }
}
