/*
 * Stores what clients report in one table and forgets it after a week. Building a Reports object
 * deletes the rows received longer ago than that, so the table has to exist by then. After that,
 * store sorts each batch into new events and repeats by the table's primary key, and notes an
 * effect for the new ones. isExpired measures the same period, but from the time the event itself
 * gives.
 */
import { dayMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'

type ReportKind = 'telemetry' | 'activity' | 'observation'

export interface StoredReport {
  kind: ReportKind
  account_id: number
  received_at: number
  /** As JSON. */
  event: string
}

/** The client gives an event up after as long, so no repeat of a forgotten one can come. */
const keptMs = 7 * dayMs
/**
 * Anonymous reports share this id. A null in account_id would break NOT NULL, and INSERT OR IGNORE
 * would skip the row as if it were a repeat.
 */
const anonymous = 0

export const reportTables = `
  CREATE TABLE reports (
    kind TEXT NOT NULL, account_id INTEGER NOT NULL, event_id TEXT NOT NULL,
    received_at INTEGER NOT NULL, event TEXT NOT NULL, PRIMARY KEY (kind, account_id, event_id))`

/** What the application reports about itself. An event that is sent again is stored once. */
export class Reports {
  constructor(private readonly dependencies: RecordDependencies) {
    dependencies.database.run('DELETE FROM reports WHERE received_at < ?', dependencies.now() - keptMs)
  }

  store(kind: ReportKind, accountId: number | undefined, events: { event_id: string }[]) {
    const { database, now, noteEffect } = this.dependencies
    const receipt = { accepted: [] as string[], duplicates: [] as string[] }
    for (const event of events) {
      const row = [kind, accountId ?? anonymous, event.event_id, now(), JSON.stringify(event)]
      const isNew = database.run('INSERT OR IGNORE INTO reports VALUES (?, ?, ?, ?, ?)', ...row)
      // The result of the insert decides the list, so an id that occurs twice in one batch ends up
      // in both.
      receipt[isNew ? 'accepted' : 'duplicates'].push(event.event_id)
      if (isNew) noteEffect({ name: `${kind}.stored`, accountId, detail: event })
    }
    return receipt
  }

  noteRejection(accountId: number | undefined, detail: { event_id: string; message: string }): void {
    this.dependencies.noteEffect({ name: 'observation.rejected', accountId, detail })
  }

  latest(count: number): StoredReport[] {
    return this.dependencies.database.all('SELECT * FROM reports ORDER BY rowid DESC LIMIT ?', count)
  }

  /**
   * An event of exactly seven days ago still passes. An offset in the text, such as +08:00, is
   * taken into account by the parsing.
   */
  isExpired({ occurred_at }: { occurred_at: string }): boolean {
    return Date.parse(occurred_at) < this.dependencies.now() - keptMs
  }
}
