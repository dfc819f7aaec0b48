/*
 * Reads one page of stored receipts, along with the number of rows there are in all. Both queries
 * share the same FROM clause and values, so the total matches the list being paged.
 */
import type { Database } from '../store/database.ts'
import { isoTime } from '../store/durations.ts'

export interface PageQuery {
  offset: number
  limit: number
}

export interface HistoryPage {
  items: object[]
  total: number
}

/** A page of operations, the newest first. `from` selects rows with `operation_id`, `created_at` and `receipt`. */
export function receiptPage(
  database: Database,
  { offset, limit }: PageQuery,
  from: string,
  ...values: (string | number)[]
): HistoryPage {
  const sql = `SELECT operation_id AS id, created_at AS at, receipt ${from} ORDER BY rowid DESC LIMIT ? OFFSET ?`
  const rows = database.all<{ id: string; at: number; receipt: string }>(sql, ...values, limit, offset)
  // The receipt is spread last, so a key of its own named id or created_at would win.
  return {
    items: rows.map(({ id, at, receipt }) => ({ id, created_at: isoTime(at), ...JSON.parse(receipt) })),
    total: database.figure(`SELECT count(*) ${from}`, ...values),
  }
}
