import { DatabaseSync, type DatabaseSyncInstance } from '@photostructure/sqlite'
import type { MemoryOperation } from '../../common/runtime/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'

export interface MemoryState {
  /** Rises with every change of access. Work that began under another epoch is thrown away. */
  epoch: number
  enabled: boolean
  /** What was said before the last reset, or while memory was off, is never learned. */
  learnFromMs: number
  summary: string
}

export interface Note {
  id: number
  text: string
  cwd: string
  writtenAtMs: number
  /** Whether the summary has taken it in. */
  consolidated: boolean
}

export interface NewNote {
  text: string
  cwd: string
}

// No write-ahead log, and freed pages are overwritten: after a reset no file may still hold a deleted text.
const schema = `
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS state (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    epoch INTEGER NOT NULL, enabled INTEGER NOT NULL, learn_from_ms INTEGER NOT NULL, summary TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS actions (id TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS notes (
    id INTEGER PRIMARY KEY, text TEXT NOT NULL, cwd TEXT NOT NULL, written_at_ms INTEGER NOT NULL,
    consolidated INTEGER NOT NULL DEFAULT 0);
  CREATE TABLE IF NOT EXISTS learned (thread_id TEXT PRIMARY KEY, through_ms INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS learner (id INTEGER PRIMARY KEY CHECK (id = 1), owner TEXT NOT NULL, until_ms INTEGER NOT NULL);
`

const initialState: MemoryState = { epoch: 0, enabled: false, learnFromMs: 0, summary: '' }
const busyTimeoutMs = 5000

/** The long-term memory of one home, shared by all its runtimes. */
export class MemoryStore {
  private readonly database: DatabaseSyncInstance

  constructor(
    path: string,
    private readonly clock: Clock,
  ) {
    this.database = new DatabaseSync(path, { timeout: busyTimeoutMs })
    this.database.exec(schema)
  }

  state(): MemoryState {
    const row = this.database.prepare('SELECT * FROM state').get()
    if (!row) return initialState
    return { epoch: row.epoch, enabled: row.enabled === 1, learnFromMs: row.learn_from_ms, summary: row.summary }
  }

  /** An action that was carried out before changes nothing. */
  control(operation: MemoryOperation, actionId: string): void {
    this.transaction(() => {
      if (this.database.prepare('INSERT OR IGNORE INTO actions VALUES (?)').run(actionId).changes === 0) return
      const state = this.state()
      const changed = { ...state, epoch: state.epoch + 1, learnFromMs: this.clock.now() }
      if (operation === 'reset') {
        this.database.exec('DELETE FROM notes; DELETE FROM learned')
        this.writeState({ ...changed, summary: '' })
      } else if (state.enabled !== (operation === 'enable')) this.writeState({ ...changed, enabled: !state.enabled })
    })
  }

  /** The oldest first. */
  notes(): Note[] {
    const rows = this.database.prepare('SELECT * FROM notes ORDER BY id').all()
    return rows.map(({ id, text, cwd, written_at_ms, consolidated }) => ({
      id,
      text,
      cwd,
      writtenAtMs: written_at_ms,
      consolidated: consolidated === 1,
    }))
  }

  /** Answers whether it was kept. */
  addNote(epoch: number, note: NewNote): boolean {
    return this.within(epoch, () => this.insertNote(note))
  }

  /** How far each thread has been learned from. */
  learnedThroughMs(): Map<string, number> {
    const rows = this.database.prepare('SELECT * FROM learned').all()
    return new Map(rows.map(row => [row.thread_id, row.through_ms]))
  }

  recordLearning(epoch: number, threadId: string, throughMs: number, note: NewNote | undefined): boolean {
    return this.within(epoch, () => {
      this.database.prepare('INSERT OR REPLACE INTO learned VALUES (?, ?)').run(threadId, throughMs)
      if (note) this.insertNote(note)
    })
  }

  recordSummary(epoch: number, summary: string, throughNoteId: number): boolean {
    return this.within(epoch, () => {
      this.writeState({ ...this.state(), summary })
      this.database.prepare('UPDATE notes SET consolidated = 1 WHERE id <= ?').run(throughNoteId)
    })
  }

  /** One runtime learns at a time, since every model request is paid for. The claim of a killed one runs out. */
  claimLearning(owner: string, forMs: number): boolean {
    const now = this.clock.now()
    const claim =
      'INSERT INTO learner VALUES (1, ?, ?) ON CONFLICT DO UPDATE SET owner = excluded.owner, until_ms = excluded.until_ms WHERE until_ms <= ?'
    return this.database.prepare(claim).run(owner, now + forMs, now).changes > 0
  }

  releaseLearning(owner: string): void {
    this.database.prepare('DELETE FROM learner WHERE owner = ?').run(owner)
  }

  close(): void {
    this.database.close()
  }

  private insertNote({ text, cwd }: NewNote): void {
    this.database
      .prepare('INSERT INTO notes (text, cwd, written_at_ms) VALUES (?, ?, ?)')
      .run(text, cwd, this.clock.now())
  }

  private writeState({ epoch, enabled, learnFromMs, summary }: MemoryState): void {
    this.database
      .prepare('INSERT OR REPLACE INTO state VALUES (1, ?, ?, ?, ?)')
      .run(epoch, Number(enabled), learnFromMs, summary)
  }

  private within(epoch: number, write: () => void): boolean {
    return this.transaction(() => {
      const state = this.state()
      const holds = state.enabled && state.epoch === epoch
      if (holds) write()
      return holds
    })
  }

  private transaction<T>(work: () => T): T {
    this.database.exec('BEGIN IMMEDIATE')
    try {
      const result = work()
      this.database.exec('COMMIT')
      return result
    } catch (error) {
      if (this.database.isTransaction) this.database.exec('ROLLBACK')
      throw error
    }
  }
}
