/*
 * Keeps billing notices per account until a device asks for them. Adding stores a row, and
 * claiming reads the account's rows oldest first, deletes them and reports an effect for each, so
 * a second claim finds nothing.
 */
import { secondMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'

interface BillingNotice {
  message: string
  /** Seconds since the epoch. */
  created_at: number
}

export const billingNoticeTables = `
  CREATE TABLE billing_notices (
    account_id INTEGER NOT NULL REFERENCES accounts, message TEXT NOT NULL, created_at INTEGER NOT NULL)`

/** Notices about cloud computer billing. Each goes to the first of the account's devices that claims it. */
export class BillingNotices {
  constructor(private readonly dependencies: RecordDependencies) {}

  add(accountId: number, message: string, createdAtMs = this.dependencies.now()): void {
    const sql = 'INSERT INTO billing_notices VALUES (?, ?, ?)'
    // Rounds down to whole seconds: 1500 ms is stored as 1.
    this.dependencies.database.run(sql, accountId, message, Math.floor(createdAtMs / secondMs))
  }

  claim(accountId: number): BillingNotice[] {
    const { database, noteEffect } = this.dependencies
    // Shared by the read and the delete, so what is removed is what was read; nothing is awaited
    // between the two.
    const unclaimed = 'FROM billing_notices WHERE account_id = ?'
    const notices = database.all<BillingNotice>(`SELECT message, created_at ${unclaimed} ORDER BY rowid`, accountId)
    database.run(`DELETE ${unclaimed}`, accountId)
    for (const { message } of notices) noteEffect({ name: 'billing-notice.claimed', accountId, detail: message })
    return notices
  }
}
