import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { sha256 } from '../../store/tokens.ts'
import { refusal } from '../refusals.ts'

export type Result = Record<string, unknown>

/** Where an operation stands. */
export interface Progress {
  status: string
  result?: Result
  /** Of a submission: a message that the computer has refused as busy is sent again under another id. */
  attempt?: number
}

export interface Entry<Body = unknown> extends Required<Progress> {
  id: string
  accountId: number
  computerId: string
  kind: 'start' | 'stop' | 'shutdown' | 'new-project' | 'submission' | 'workspace'
  /** What its steps need of the request. */
  body: Body
  fingerprint: string
  revision: number
  createdAt: number
  changedAt: number
}

export type NewEntry = Pick<Entry, 'computerId' | 'kind' | 'body'> & Progress

export const ledgerTables = `
  CREATE TABLE cloud_operations (
    account_id INTEGER NOT NULL REFERENCES accounts, id TEXT NOT NULL, is_open INTEGER NOT NULL, entry TEXT NOT NULL,
    UNIQUE (account_id, id));
  CREATE INDEX cloud_open_operations ON cloud_operations (is_open) WHERE is_open = 1`

export const failedStatuses = ['rejected', 'cancelled', 'expired']
const mostOpen = 32

/** Every operation that an account has sent to its computers, by the id that the window chose. */
export class Ledger {
  constructor(private readonly dependencies: RecordDependencies) {}

  /**
   * Returns the operation as it stands now; `begin` runs only for one that is new. When that refuses, nothing of it
   * stays. Answers may be secret, so they are no part of what tells a repeat from a conflict.
   */
  once(accountId: number, address: string, request: { operation_id: string }, begin: () => NewEntry): Entry {
    const { database, now } = this.dependencies
    const id = request.operation_id
    const fingerprint = sha256(address, JSON.stringify({ ...request, answers: undefined }))
    const known = this.find(accountId, id)
    if (known && known.fingerprint !== fingerprint) throw refusal('CLOUD_IDEMPOTENCY_CONFLICT')
    if (known) return known
    if (this.listOpen().filter(entry => entry.accountId === accountId).length >= mostOpen) {
      throw refusal('CLOUD_QUEUE_FULL')
    }
    const fresh = {
      id,
      accountId,
      fingerprint,
      result: {},
      attempt: 1,
      revision: 1,
      createdAt: now(),
      changedAt: now(),
    }
    return database.transaction(() => this.save({ ...fresh, ...begin() }))
  }

  find(accountId: number, id: string): Entry | undefined {
    const sql = 'SELECT entry FROM cloud_operations WHERE account_id = ? AND id = ?'
    const row = this.dependencies.database.find<{ entry: string }>(sql, accountId, id)
    return row && JSON.parse(row.entry)
  }

  /** The oldest first. */
  listOpen(): Entry[] {
    // Without the comparison SQLite would read the whole table for the sake of the order.
    const sql = 'SELECT entry FROM cloud_operations WHERE is_open = 1 ORDER BY rowid'
    return this.dependencies.database.all<{ entry: string }>(sql).map(row => JSON.parse(row.entry))
  }

  advance(entry: Entry, progress: Progress): Entry {
    return this.save({ ...entry, ...progress, revision: entry.revision + 1, changedAt: this.dependencies.now() })
  }

  private save(entry: Entry): Entry {
    const isOpen = ![...failedStatuses, 'applied', 'accepted_by_runtime', 'left_uncertain'].includes(entry.status)
    this.dependencies.database.run(
      `INSERT INTO cloud_operations VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET is_open = excluded.is_open, entry = excluded.entry`,
      ...[entry.accountId, entry.id, Number(isOpen), JSON.stringify(entry)],
    )
    this.dependencies.wakeups.wakeAll()
    return entry
  }
}
