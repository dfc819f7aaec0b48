import { isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { HistoryPage, PageQuery } from './history-page.ts'

// Each entry carries its place and the sum so far, so that neither a balance nor a page reads the whole ledger.
export const pointTables = `
  CREATE TABLE point_entries (
    account_id INTEGER NOT NULL REFERENCES accounts, position INTEGER NOT NULL, amount INTEGER NOT NULL,
    balance INTEGER NOT NULL CHECK (balance >= 0), reason TEXT NOT NULL, created_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, position));
  CREATE TABLE point_exclusions (account_id INTEGER PRIMARY KEY REFERENCES accounts)`

/** Each account's ledger of points. Entries are only ever added, and their sum is the balance. */
export class Points {
  constructor(private readonly dependencies: RecordDependencies) {}

  balance(accountId: number): number {
    return this.latest(accountId).balance
  }

  /** A negative amount spends. */
  book(accountId: number, amount: number, reason: string, at = this.dependencies.now()): void {
    const { position, balance } = this.latest(accountId)
    const row = [accountId, position + 1, amount, balance + amount, reason, at]
    this.dependencies.database.run('INSERT INTO point_entries VALUES (?, ?, ?, ?, ?, ?)', ...row)
  }

  history(accountId: number, { offset, limit }: PageQuery): HistoryPage {
    const total = this.latest(accountId).position
    const rows = this.dependencies.database.all<{ at: number }>(
      `SELECT position AS id, amount, reason, created_at AS at FROM point_entries
       WHERE account_id = ? AND position <= ? ORDER BY position DESC LIMIT ?`,
      accountId,
      total - offset,
      limit,
    )
    return { items: rows.map(({ at, ...entry }) => ({ ...entry, created_at: isoTime(at) })), total }
  }

  /** The account keeps its points, but can neither invite nor redeem. */
  exclude(accountId: number): void {
    this.dependencies.database.run('INSERT OR IGNORE INTO point_exclusions VALUES (?)', accountId)
  }

  isEligible(accountId: number): boolean {
    const sql = 'SELECT count(*) FROM point_exclusions WHERE account_id = ?'
    return this.dependencies.database.figure(sql, accountId) === 0
  }

  private latest(accountId: number): { position: number; balance: number } {
    const sql = 'SELECT position, balance FROM point_entries WHERE account_id = ? ORDER BY position DESC LIMIT 1'
    return this.dependencies.database.find(sql, accountId) ?? { position: 0, balance: 0 }
  }
}
