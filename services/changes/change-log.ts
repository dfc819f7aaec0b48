/*
 * Keeps an append-only log of changes in the database and hands it out in pages. A reader starts
 * with a baseline, then sends back each cursor it gets; the cursor is decoded to a position, which
 * serves both to ask for news and to read the next page. Publishing wakes the waiting readers.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId } from '../store/tokens.ts'

export const changeDomains = ['drive', 'collaboration'] as const
export type ChangeDomain = (typeof changeDomains)[number]

export interface Change {
  entity_type: string
  entity_id: string
  change_kind: 'updated' | 'read' | 'permission' | 'removed' | 'recalled' | 'preference'
  message_id?: string
}

/** A place in one account's log of one domain. */
export interface LogPosition {
  accountId: number
  domain: ChangeDomain
  after: number
}

const pageSize = 100
/**
 * The bound values must come in this order: account, domain, sequence.
 */
const afterPosition = 'FROM changes WHERE account_id = ? AND domain = ? AND sequence > ?'

export const changeTables = `
  CREATE TABLE changes (
    sequence INTEGER PRIMARY KEY AUTOINCREMENT, account_id INTEGER NOT NULL REFERENCES accounts,
    domain TEXT NOT NULL, item TEXT NOT NULL);
  CREATE INDEX changes_by_reader ON changes (account_id, domain, sequence)`

/** What has changed for each account, in order. Any route family publishes here; the feeds read it. */
export class ChangeLog {
  constructor(private readonly dependencies: RecordDependencies) {}

  publish(accountId: number, domain: ChangeDomain, change: Change): void {
    // A change without a message id loses that key here, since JSON leaves out undefined values.
    const item = JSON.stringify({ event_id: newId('event'), ...change })
    this.dependencies.database.run(
      'INSERT INTO changes (account_id, domain, item) VALUES (?, ?, ?)',
      accountId,
      domain,
      item,
    )
    this.dependencies.wakeups.wakeAll()
  }

  /** The page for a reader without a cursor: it starts from now. A reset would stop the messenger's caches for the session. */
  baseline(accountId: number, domain: ChangeDomain) {
    // Sequences are shared by all accounts and domains, so one reader's numbers have gaps and
    // serve for comparison, not for counting.
    const next_cursor = cursorAt({ accountId, domain, after: this.newest(accountId, domain) })
    return { next_cursor, has_more: false, reset_required: false, items: [] }
  }

  positionOf(accountId: number, domain: ChangeDomain, cursor: string): LogPosition {
    // Takes what follows the last colon: "drive:7:42" gives 42, and text that is no number gives
    // NaN, which the integer check below refuses.
    const after = Number(Buffer.from(cursor, 'base64url').toString().split(':').at(-1))
    const position = { accountId, domain, after }
    const known = Number.isInteger(after) && after >= 0 && after <= this.newest(accountId, domain)
    // Encoding the position again and comparing ties the cursor to this domain and account. It
    // also refuses other spellings of a number: "drive:7:" reads as 0, but would be written
    // "drive:7:0".
    if (known && cursorAt(position) === cursor) return position
    throw new HttpRefusal(422, 'CURSOR_INVALID', 'The cursor is not one that this feed gave to this account')
  }

  hasNews({ accountId, domain, after }: LogPosition): boolean {
    return this.newest(accountId, domain) > after
  }

  page(position: LogPosition) {
    const { accountId, domain, after } = position
    const rows = this.dependencies.database.all<{ sequence: number; item: string }>(
      `SELECT sequence, item ${afterPosition} ORDER BY sequence LIMIT ${pageSize}`,
      accountId,
      domain,
      after,
    )
    // An empty page keeps the old position, so the reader gets the same cursor back.
    const next = { ...position, after: rows.at(-1)?.sequence ?? after }
    // The revision is the row's own sequence, added on reading because it isn't known until the
    // row is inserted.
    const items = rows.map(({ sequence, item }) => ({ ...JSON.parse(item), revision: sequence }))
    return { next_cursor: cursorAt(next), has_more: this.hasNews(next), reset_required: false, items }
  }

  private newest(accountId: number, domain: ChangeDomain): number {
    // The 0 fills the "sequence > ?" of the shared condition, so the whole log is searched.
    return this.dependencies.database.figure(`SELECT max(sequence) ${afterPosition}`, accountId, domain, 0)
  }
}

function cursorAt({ accountId, domain, after }: LogPosition): string {
  return Buffer.from(`${domain}:${accountId}:${after}`).toString('base64url')
}
