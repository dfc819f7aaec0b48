import { chmod, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { DatabaseSyncInstance, StatementSyncInstance } from '@photostructure/sqlite'
import { isDatabaseDamage, putDatabaseAside } from '../../../../lib/files/damaged-database.ts'

type Value = string | number | null

const schema = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = FULL;
  PRAGMA foreign_keys = ON;
  CREATE TABLE IF NOT EXISTS tasks (id TEXT PRIMARY KEY, created INTEGER NOT NULL, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS entries (
    task TEXT NOT NULL REFERENCES tasks(id),
    seq INTEGER NOT NULL,
    kind TEXT NOT NULL,
    phase TEXT NOT NULL,
    parent INTEGER,
    scanned INTEGER NOT NULL,
    size INTEGER NOT NULL,
    sent INTEGER NOT NULL,
    data TEXT NOT NULL,
    PRIMARY KEY (task, seq)
  );
  CREATE INDEX IF NOT EXISTS entry_phase ON entries(task, phase, seq);
  CREATE INDEX IF NOT EXISTS entry_scan ON entries(task, kind, scanned, seq);
  CREATE INDEX IF NOT EXISTS entry_parent ON entries(task, parent, seq);`

/** One account's `tasks.sqlite`. What a call has written is on the disk when it returns, except in `withoutSync`. */
export class TaskDatabase {
  private readonly statements = new Map<string, StatementSyncInstance>()
  private wantsSync = true
  private syncs = true

  private constructor(private readonly sqlite: DatabaseSyncInstance) {}

  /**
   * Returns what `begin` makes of the database. Files that are found damaged before that has ended are put aside for
   * new ones: no later try could read them, and the account could never upload again.
   */
  static async open<Result>(folder: string, begin: (database: TaskDatabase) => Result): Promise<Result> {
    // The native library isn't needed for the first page.
    const { DatabaseSync } = await import('@photostructure/sqlite')
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await chmod(folder, 0o700)
    const path = join(folder, 'tasks.sqlite')

    async function connect(): Promise<Result> {
      const sqlite = new DatabaseSync(path)
      try {
        await chmod(path, 0o600)
        sqlite.exec(schema)
        return begin(new TaskDatabase(sqlite))
      } catch (error) {
        sqlite.close()
        throw error
      }
    }

    return connect().catch(error => {
      // SQLite doesn't notice damage inside a record's text.
      if (!isDatabaseDamage(error) && !(error instanceof SyntaxError)) throw error
      console.error('The list of uploads was damaged, and has been put aside:', error)
      putDatabaseAside(path)
      return connect()
    })
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.prepare(sql).all(...values)
  }

  /** For a statement that selects the column `data`, which holds the whole record as JSON. */
  records<Stored>(sql: string, ...values: Value[]): Stored[] {
    return this.all<{ data: string }>(sql, ...values).map(({ data }) => JSON.parse(data))
  }

  run(sql: string, ...values: Value[]): void {
    if (this.syncs !== this.wantsSync) this.switchSync()
    this.prepare(sql).run(...values)
  }

  transaction(work: () => void): void {
    this.run('BEGIN')
    try {
      work()
      this.run('COMMIT')
    } finally {
      if (this.sqlite.isTransaction) this.run('ROLLBACK')
    }
  }

  /** These writes outlast the process, but a power cut only once a later write has synced the log. */
  withoutSync<Result>(work: () => Result): Result {
    this.wantsSync = false
    try {
      return work()
    } finally {
      this.wantsSync = true
    }
  }

  close(): void {
    this.statements.clear()
    this.sqlite.close()
  }

  /** Only between runs of the other kind, since it costs as much as a write. */
  private switchSync(): void {
    this.syncs = this.wantsSync
    this.sqlite.exec(`PRAGMA synchronous = ${this.syncs ? 'FULL' : 'NORMAL'}`)
  }

  private prepare(sql: string): StatementSyncInstance {
    const statement = this.statements.get(sql) ?? this.sqlite.prepare(sql)
    this.statements.set(sql, statement)
    return statement
  }
}
