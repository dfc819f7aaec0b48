import type { ForkReceipt } from '../../common/runtime/index.ts'
import type { Database } from './database.ts'

/** The columns beside `thread_id`, and the one that says to which turn a row belongs. */
const historyTables = [
  {
    table: 'thread_turns',
    turn: 'id',
    columns: 'ordinal, id, root_turn_id, status, owner, settings, error, started_at_ms, completed_at_ms',
  },
  { table: 'thread_items', turn: 'turn_id', columns: 'ordinal, turn_id, id, status, client_id, user_text, item' },
  { table: 'thread_conversation', turn: 'turn_id', columns: 'ordinal, turn_id, type, entry' },
  { table: 'thread_inbox', turn: 'turn_id', columns: 'turn_id, item_id, input' },
]

/** A copy has rows of its own, so its source can be deleted at any time. */
export class Copies {
  constructor(private readonly database: Database) {}

  readReceipt(operationId: string): ForkReceipt {
    const known = this.database.get<ForkReceipt>(
      `SELECT operation_id AS operationId, status, thread_id AS threadId, source_thread_id AS sourceThreadId
       FROM fork_receipts WHERE operation_id = :operationId`,
      { operationId },
    )
    return known ?? { operationId, status: 'notFound', threadId: null, sourceThreadId: null }
  }

  saveReceipt(receipt: ForkReceipt): void {
    this.database.run('REPLACE INTO fork_receipts VALUES (:operationId, :sourceThreadId, :threadId, :status)', {
      ...receipt,
    })
  }

  /** Turns and items keep their ids: the client's own records of the source, which it copies too, go by them. */
  copyHistory(sourceId: string, copyId: string, turnIds: string[]): void {
    for (const { table, turn, columns } of historyTables) {
      this.database.run(
        `INSERT INTO ${table} (thread_id, ${columns}) SELECT :copyId, ${columns} FROM ${table}
         WHERE thread_id = :sourceId AND ${turn} IN (SELECT value FROM json_each(:turnIds)) ORDER BY rowid`,
        { sourceId, copyId, turnIds: JSON.stringify(turnIds) },
      )
    }
  }

  /**
   * Makes what a copied thread says of another agent name that agent's copy. Only the opening quote is matched: a
   * tool's result is JSON inside JSON, where a backslash stands before the closing one.
   */
  replaceThreadId(inThreadId: string, before: string, after: string): void {
    for (const [table, column] of [
      ['thread_items', 'item'],
      ['thread_conversation', 'entry'],
    ]) {
      this.database.run(
        `UPDATE ${table} SET ${column} = replace(${column}, '"' || :before, '"' || :after)
         WHERE thread_id = :inThreadId AND instr(${column}, :before)`,
        { inThreadId, before, after },
      )
    }
  }
}
