/*
 * Keeps model requests and their answers' events in two tables, so that a stream can be read apart
 * from its production. A request is added first, its events are appended under rising numbers, and
 * `end` writes the last one. Followers read the same rows from a number of their choice and sleep
 * on the shared wakeups in between. They stop once no event is left and the status is no longer
 * `running`, so nothing may be appended after `end`.
 */
import { dayMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { ModelEvent } from './model.ts'

export type RequestStatus = 'running' | 'completed' | 'incomplete' | 'failed' | 'cancelled'

export interface LoggedRequest {
  id: string
  accountId: number
  httpRequestId: string
  /** Only a resumable request has them. */
  keyHash: string | null
  fingerprint: string | null
  status: RequestStatus
}

const keptMs = dayMs
const eventsPerRead = 256
/**
 * The aliases turn the columns into the members of `LoggedRequest`. `accepted_at` is not read
 * back; it only decides what the constructor deletes.
 */
const selectRequest = `
  SELECT id, account_id AS accountId, http_request_id AS httpRequestId, key_hash AS keyHash, fingerprint, status
  FROM model_requests`

/**
 * SQL counts nulls as distinct in a UNIQUE constraint, so an account can have many requests
 * without a key, but only one for each key.
 */
export const modelRequestTables = `
  CREATE TABLE model_requests (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, http_request_id TEXT NOT NULL,
    key_hash TEXT, fingerprint TEXT, status TEXT NOT NULL, accepted_at INTEGER NOT NULL,
    UNIQUE (account_id, key_hash));
  CREATE TABLE model_events (
    request_id TEXT NOT NULL REFERENCES model_requests ON DELETE CASCADE, number INTEGER NOT NULL,
    data TEXT NOT NULL, PRIMARY KEY (request_id, number))`

/** Every model request of the last day with its numbered events, from which any stream can be sent again. */
export class RequestLog {
  constructor(private readonly dependencies: RecordDependencies) {
    dependencies.database.run('DELETE FROM model_requests WHERE accepted_at < ?', dependencies.now() - keptMs)
  }

  add({ id, accountId, httpRequestId, keyHash, fingerprint, status }: LoggedRequest): void {
    // The INSERT names no columns, so this order must stay that of the columns in
    // `modelRequestTables`.
    const row = [id, accountId, httpRequestId, keyHash, fingerprint, status, this.dependencies.now()]
    this.dependencies.database.run('INSERT INTO model_requests VALUES (?, ?, ?, ?, ?, ?, ?)', ...row)
  }

  find(id: string): LoggedRequest | undefined {
    return this.dependencies.database.find(`${selectRequest} WHERE id = ?`, id)
  }

  findByKey(accountId: number, keyHash: string): LoggedRequest | undefined {
    return this.dependencies.database.find(`${selectRequest} WHERE account_id = ? AND key_hash = ?`, accountId, keyHash)
  }

  allRunning(): LoggedRequest[] {
    return this.dependencies.database.all(`${selectRequest} WHERE status = 'running'`)
  }

  append(id: string, event: ModelEvent): void {
    const sql = 'INSERT INTO model_events VALUES (?, ?, ?)'
    // Numbers must rise without gaps, because `follow` counts along instead of reading them: after
    // event 7 comes 8.
    this.dependencies.database.run(sql, id, this.eventCount(id) + 1, JSON.stringify(event))
    this.dependencies.wakeups.wakeAll()
  }

  /**
   * Status and last event change in one transaction; otherwise a follower could find the request
   * ended and leave before its closing event was there.
   */
  end(id: string, status: RequestStatus, lastEvent: ModelEvent): void {
    this.dependencies.database.transaction(() => {
      this.dependencies.database.run('UPDATE model_requests SET status = ? WHERE id = ?', status, id)
      this.append(id, lastEvent)
    })
  }

  /**
   * An unknown id counts as not running, so following one ends at once instead of waiting for
   * ever.
   */
  isRunning(id: string): boolean {
    return this.find(id)?.status === 'running'
  }

  eventCount(id: string): number {
    return this.dependencies.database.figure('SELECT max(number) FROM model_events WHERE request_id = ?', id)
  }

  /** The events after the given number as server-sent events: those there are, then those that come. */
  async *follow(id: string, after: number, signal: AbortSignal): AsyncIterable<string> {
    const { database, wakeups } = this.dependencies
    for (let sent = after; ; ) {
      await wakeups.until(() => this.eventCount(id) > sent || !this.isRunning(id), { signal })
      const events = database.all<{ data: string }>(
        `SELECT data FROM model_events WHERE request_id = ? AND number > ? ORDER BY number LIMIT ${eventsPerRead}`,
        id,
        sent,
      )
      // Empty only when the request has ended and all is sent. An ended request with 600 events
      // takes reads of 256, 256 and 88, and a fourth that finds nothing.
      if (events.length === 0) return
      for (const { data } of events) {
        sent++
        // JSON.stringify escapes line breaks, so one `data:` line holds the whole event. The id is
        // what a client gives as `after` to go on from here.
        yield `id: ${sent}\ndata: ${data}\n\n`
      }
    }
  }
}
