import type { Read, ReadRequest } from '../relay/reads.ts'
import type { Relay } from '../relay/relay.ts'
import { secondMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { catalogueOf, isAtWork } from './catalogue.ts'
import type { Computer } from './registry.ts'

type Snapshot = Record<string, unknown>

interface Page {
  snapshot: Snapshot
  updated_at: number
}

export const pageTables = `
  CREATE TABLE cloud_pages (
    computer_id TEXT NOT NULL REFERENCES cloud_computers, session_id TEXT NOT NULL, cursor TEXT NOT NULL,
    snapshot TEXT NOT NULL, updated_at INTEGER NOT NULL, PRIMARY KEY (computer_id, session_id, cursor))`

const holdMs = 2000
/** The window repeats a pending read well within this. An answer that comes later than that is too old to show. */
const patienceMs = 5000
const mostPages = 500
const mostPagesAtStop = 20

/** Reads and queries of a computer. The pages of its sessions are kept, to be shown while it is stopped. */
export class Pages {
  /** Reads that outlasted their request, by what they ask. */
  private readonly late = new Map<string, { read: Read; leftAt: number }>()

  constructor(private readonly dependencies: RecordDependencies & { relay: Relay }) {}

  async read({ id, state }: Computer, request: ReadRequest, signal: AbortSignal) {
    const snapshot = state === 'ready' ? await this.ask(id, request, signal) : undefined
    if (snapshot) return { state, pending: false, updated_at: this.nowSeconds(), snapshot }
    const kept = this.find(id, request)
    if (state === 'ready' || !kept) return { state, pending: state === 'ready', ...kept }
    return { state, pending: false, ...kept, snapshot: this.atRest(id, kept.snapshot) }
  }

  /** Before a stop: a task may have ended while no window was looking. */
  async catchUp(computerId: string, signal: AbortSignal): Promise<void> {
    const outdated = catalogueOf(this.dependencies.relay, computerId).sessions.filter(({ id, updated_at }) => {
      const kept = this.find(computerId, { session_id: id })
      return !kept || kept.updated_at <= updated_at || isAtWork(kept.snapshot.status)
    })
    const newest = outdated.sort((a, b) => b.updated_at - a.updated_at).slice(0, mostPagesAtStop)
    await Promise.all(newest.map(({ id }) => this.ask(computerId, { session_id: id }, signal)))
  }

  /** Returns nothing when the computer takes too long. The same request then goes on waiting for the same answer. */
  async ask(computerId: string, request: ReadRequest, signal: AbortSignal): Promise<Snapshot | undefined> {
    const { relay, now } = this.dependencies
    const key = JSON.stringify([computerId, request])
    for (const [other, { read, leftAt }] of this.late) {
      if (now() - leftAt > patienceMs || now() - read.askedAt > 4 * patienceMs) this.late.delete(other)
    }
    const read = this.late.get(key)?.read ?? relay.reads.ask(computerId, request)
    this.late.delete(key)
    const snapshot = await relay.reads.answerTo(read, { signal, waitMs: holdMs })
    if (!snapshot) this.late.set(key, { read, leftAt: now() })
    else if (!request.query && !snapshot.unavailable) this.keep(computerId, request, snapshot)
    return snapshot
  }

  private find(computerId: string, { session_id = '', cursor, query }: ReadRequest): Page | undefined {
    if (query) return undefined
    const sql = 'SELECT snapshot, updated_at FROM cloud_pages WHERE computer_id = ? AND session_id = ? AND cursor = ?'
    const { database } = this.dependencies
    const row = database.find<{ snapshot: string; updated_at: number }>(sql, computerId, session_id, cursor ?? '')
    return row && { snapshot: JSON.parse(row.snapshot), updated_at: row.updated_at }
  }

  private keep(computerId: string, { session_id = '', cursor }: ReadRequest, snapshot: Snapshot): void {
    const { database } = this.dependencies
    const hasChanged = database.run(
      `INSERT INTO cloud_pages VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE
       SET snapshot = excluded.snapshot, updated_at = excluded.updated_at WHERE snapshot != excluded.snapshot`,
      ...[computerId, session_id, cursor ?? '', JSON.stringify(snapshot), this.nowSeconds()],
    )
    if (!hasChanged) return
    const oldest = 'SELECT rowid FROM cloud_pages WHERE computer_id = ? ORDER BY updated_at DESC LIMIT -1 OFFSET ?'
    database.run(`DELETE FROM cloud_pages WHERE rowid IN (${oldest})`, computerId, mostPages)
  }

  /** Nothing runs on a computer that is off, and nobody there waits for an answer. */
  private atRest(computerId: string, snapshot: Snapshot): Snapshot {
    if (!isAtWork(snapshot.status) && !isAtWork(snapshot.treeStatus)) return snapshot
    const { relay } = this.dependencies
    const listed = catalogueOf(relay, computerId).sessions.find(({ id }) => id === snapshot.session_id)
    const hasEnded = listed?.status === 'completed' || listed?.status === 'failed'
    const status = hasEnded ? listed.status : 'interrupted'
    const endedAt = hasEnded ? listed.updated_at * secondMs : relay.hosts.find(computerId)?.claimedAt
    const timings = Object.entries(snapshot.turnTimings ?? {}).map(([turnId, timing]) => [
      turnId,
      turnId === snapshot.turn_id ? { ...timing, status, ...endOf(timing, endedAt) } : timing,
    ])
    const nobodyWaits = { approvals: [], approval_count: 0, questions: [], waiting_input: false }
    const ended = { status, treeStatus: undefined, turn_id: null, turnTimings: Object.fromEntries(timings) }
    return { ...snapshot, ...nobodyWaits, ...ended }
  }

  private nowSeconds(): number {
    return Math.floor(this.dependencies.now() / secondMs)
  }
}

/** Until a computer that starts again has made its first claim, nobody knows when it was last alive. */
function endOf({ startedAt }: { startedAt?: number }, completedAt = 0) {
  if (!startedAt || completedAt < startedAt) return undefined
  return { completedAt, durationMs: completedAt - startedAt }
}
