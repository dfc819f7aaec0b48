import type { MemoryOperation } from '../../common/runtime/index.ts'
import { removeDatabasesPutAside } from '../../lib/files/damaged-database.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import { Database } from '../store/database.ts'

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
}

type NewNote = Pick<Note, 'text' | 'cwd'>

const tables = `
  CREATE TABLE IF NOT EXISTS state (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    epoch INTEGER NOT NULL,
    enabled INTEGER NOT NULL,
    learn_from_ms INTEGER NOT NULL,
    summary TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS actions (id TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS notes (
    id INTEGER PRIMARY KEY,
    text TEXT NOT NULL,
    cwd TEXT NOT NULL,
    written_at_ms INTEGER NOT NULL,
    consolidated INTEGER NOT NULL DEFAULT 0
  );
  CREATE TABLE IF NOT EXISTS learned (thread_id TEXT PRIMARY KEY, through_ms INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS claim (id INTEGER PRIMARY KEY CHECK (id = 1), owner TEXT NOT NULL, until_ms INTEGER NOT NULL);
`

const initialState: MemoryState = { epoch: 0, enabled: false, learnFromMs: 0, summary: '' }

const noteColumns = 'id, text, cwd, written_at_ms AS writtenAtMs'

/** The long-term memory of one home, shared by all its runtimes. */
export class MemoryStore {
  private readonly database: Database

  constructor(
    private readonly path: string,
    private readonly clock: Clock,
  ) {
    this.database = Database.openErasable(path, tables)
  }

  state(): MemoryState {
    const row = this.database.get<Omit<MemoryState, 'enabled'> & { enabled: number }>(
      'SELECT epoch, enabled, learn_from_ms AS learnFromMs, summary FROM state',
    )
    return row ? { ...row, enabled: row.enabled === 1 } : initialState
  }

  /** An action that was carried out before changes nothing. */
  control(operation: MemoryOperation, actionId: string): void {
    if (operation === 'reset') removeDatabasesPutAside(this.path)
    this.database.transaction(() => {
      if (this.database.run('INSERT OR IGNORE INTO actions VALUES (:actionId)', { actionId }) === 0) return
      const state = this.state()
      const next = { ...state, epoch: state.epoch + 1, learnFromMs: this.clock.now() }
      if (operation === 'reset') {
        this.database.run('DELETE FROM notes')
        this.database.run('DELETE FROM learned')
        this.writeState({ ...next, summary: '' })
      } else if (state.enabled !== (operation === 'enable')) {
        this.writeState({ ...next, enabled: !state.enabled })
      }
    })
  }

  /** The oldest first. */
  notes(): Note[] {
    return this.database.all(`SELECT ${noteColumns} FROM notes ORDER BY id`)
  }

  /** Those that the summary has yet to take in. */
  newNotes(): Note[] {
    return this.database.all(`SELECT ${noteColumns} FROM notes WHERE NOT consolidated ORDER BY id`)
  }

  /** Returns whether it was kept. */
  addNote(epoch: number, note: NewNote): boolean {
    return this.within(epoch, () => {
      const values = { ...note, now: this.clock.now() }
      this.database.run('INSERT INTO notes (text, cwd, written_at_ms) VALUES (:text, :cwd, :now)', values)
    })
  }

  /** How far each thread has been learned from. */
  learnedThroughMs(): Map<string, number> {
    const rows = this.database.all<{ thread_id: string; through_ms: number }>('SELECT * FROM learned')
    return new Map(rows.map(row => [row.thread_id, row.through_ms]))
  }

  recordLearning(epoch: number, threadId: string, throughMs: number, note: NewNote | undefined): void {
    this.within(epoch, () => {
      this.database.run('INSERT OR REPLACE INTO learned VALUES (:threadId, :throughMs)', { threadId, throughMs })
      if (note) this.addNote(epoch, note)
    })
  }

  recordSummary(epoch: number, summary: string, throughNoteId: number): void {
    this.within(epoch, () => {
      this.writeState({ ...this.state(), summary })
      this.database.run('UPDATE notes SET consolidated = 1 WHERE id <= :throughNoteId', { throughNoteId })
    })
  }

  /**
   * One runtime learns at a time, since every model request is paid for. The claim of a killed one runs out, also when
   * the clock is set back.
   */
  claimLearning(owner: string, forMs: number): boolean {
    const now = this.clock.now()
    const changed = this.database.run(
      `INSERT INTO claim VALUES (1, :owner, :untilMs)
       ON CONFLICT DO UPDATE SET owner = :owner, until_ms = :untilMs WHERE until_ms NOT BETWEEN :now + 1 AND :untilMs`,
      { owner, now, untilMs: now + forMs },
    )
    return changed > 0
  }

  releaseLearning(owner: string): void {
    this.database.run('DELETE FROM claim WHERE owner = :owner', { owner })
  }

  close(): void {
    this.database.close()
  }

  private writeState(state: MemoryState): void {
    const values = { ...state, enabled: Number(state.enabled) }
    this.database.run('INSERT OR REPLACE INTO state VALUES (1, :epoch, :enabled, :learnFromMs, :summary)', values)
  }

  /** Writes only while memory is on and its epoch is still the given one. Returns whether it did. */
  private within(epoch: number, write: () => void): boolean {
    return this.database.transaction(() => {
      const state = this.state()
      const holds = state.enabled && state.epoch === epoch
      if (holds) write()
      return holds
    })
  }
}
