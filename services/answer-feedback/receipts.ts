/*
 * Stores the outcome of an operation as JSON under its account and operation id, and reads it back
 * in the same form.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'

export const receiptTables = `
  CREATE TABLE feedback_receipts (
    account_id INTEGER NOT NULL REFERENCES accounts, operation_id TEXT NOT NULL, receipt TEXT NOT NULL,
    PRIMARY KEY (account_id, operation_id))`

/** For a client that has lost an answer and asks before it sends again. */
export class Receipts {
  constructor(private readonly dependencies: RecordDependencies) {}

  keep(accountId: number, operation_id: string, outcome: object): object {
    const receipt = { operation_id, ...outcome }
    const sql = 'INSERT INTO feedback_receipts VALUES (?, ?, ?)'
    // The primary key makes a second insert for the same operation fail, so a first receipt is not
    // overwritten.
    this.dependencies.database.run(sql, accountId, operation_id, JSON.stringify(receipt))
    return receipt
  }

  read(accountId: number, operationId: string): object {
    const sql = 'SELECT receipt FROM feedback_receipts WHERE account_id = ? AND operation_id = ?'
    const row = this.dependencies.database.find<{ receipt: string }>(sql, accountId, operationId)
    // An operation of another account gets the same 404 as an unknown one, as the query asks for
    // both keys.
    if (!row) throw new HttpRefusal(404, 'OPERATION_NOT_FOUND', '没有这次操作的记录。')
    return JSON.parse(row.receipt)
  }
}
