import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { DatabaseSync, type DatabaseSyncInstance, type StatementSyncInstance } from '@photostructure/sqlite'
import { isDatabaseDamage, putDatabaseAside } from '../../lib/files/damaged-database.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { createLog } from '../log.ts'
import { historyFile, schema, schemaVersion, stateFile } from './schema.ts'

const busyTimeoutMs = 10_000
const firstOpenRetryMs = 10

/** Bound to the statement's `:name` parameters. */
type Values = Record<string, string | number | null>

/**
 * Both files on one connection, shared with other processes. A crash can fall between their two commits; the history
 * commits first, so the catalogue may lag behind it but never names history that isn't there.
 */
export class Database {
  private readonly statements = new Map<string, StatementSyncInstance>()

  private constructor(private readonly sqlite: DatabaseSyncInstance) {}

  /** A file that SQLite finds damaged is put aside for a new one: else the account could never run the agent again. */
  static async open(home: string): Promise<Database> {
    mkdirSync(home, { recursive: true, mode: 0o700 })
    return Database.connect(home).catch(error => {
      if (!isDatabaseDamage(error)) throw error
      // Looked at again, since another process may have been faster.
      for (const name of [historyFile, stateFile]) putAsideIfDamaged(join(home, name), 'SELECT * FROM sqlite_schema')
      return Database.connect(home)
    })
  }

  private static async connect(home: string): Promise<Database> {
    const sqlite = new DatabaseSync(privateFile(join(home, historyFile)), { timeout: busyTimeoutMs })
    try {
      const database = new Database(sqlite)
      // SQLite's own `lower` knows only ASCII letters.
      sqlite.function('lower_case', { deterministic: true }, (text: string | null) => text?.toLowerCase() ?? null)
      database.run('ATTACH :path AS state', { path: privateFile(join(home, stateFile)) })
      sqlite.exec('PRAGMA secure_delete = ON')
      for (const name of ['main', 'state']) await database.switchToWriteAheadLog(name)
      if (database.versionOf('main') < schemaVersion || database.versionOf('state') < schemaVersion) {
        database.transaction(() => sqlite.exec(schema))
      }
      return database
    } catch (error) {
      sqlite.close()
      throw error
    }
  }

  /**
   * A small file on its own, without a write-ahead log, so that what is deleted from it is gone with the commit. It
   * makes way for a new one when any of its pages is damaged.
   */
  static openErasable(path: string, tables: string): Database {
    putAsideIfDamaged(privateFile(path), 'PRAGMA quick_check(1)')
    const sqlite = new DatabaseSync(privateFile(path), { timeout: busyTimeoutMs })
    try {
      sqlite.exec(`PRAGMA secure_delete = ON; ${tables}`)
    } catch (error) {
      sqlite.close()
      throw error
    }
    return new Database(sqlite)
  }

  get<Row>(sql: string, values: Values = {}): Row | undefined {
    return this.prepare(sql).get(values)
  }

  all<Row>(sql: string, values: Values = {}): Row[] {
    return this.prepare(sql).all(values)
  }

  /** Returns how many rows it changed. */
  run(sql: string, values: Values = {}): number {
    return Number(this.prepare(sql).run(values).changes)
  }

  /** Takes the write lock at once, since a reader that turns writer is refused without waiting. May be nested. */
  transaction<Result>(work: () => Result): Result {
    if (this.sqlite.isTransaction) return work()
    this.run('BEGIN IMMEDIATE')
    try {
      const result = work()
      this.run('COMMIT')
      return result
    } finally {
      if (this.sqlite.isTransaction) this.run('ROLLBACK')
    }
  }

  /** For what may be lost in a power cut: it doesn't wait for the disk, and the next other commit takes it along. */
  withoutSync(write: () => void): void {
    this.sqlite.exec('PRAGMA main.synchronous = NORMAL')
    try {
      write()
    } finally {
      this.sqlite.exec('PRAGMA main.synchronous = FULL')
    }
  }

  /** Deleted rows are overwritten in the files, but stay readable in the logs until these are emptied. */
  emptyLogs(): void {
    this.sqlite.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  }

  close(): void {
    this.sqlite.close()
  }

  /** When two processes switch a new file at the same time, one is refused in spite of the busy time-out. */
  private async switchToWriteAheadLog(name: string): Promise<void> {
    for (let waitedMs = 0; ; waitedMs += firstOpenRetryMs) {
      try {
        this.sqlite.exec(`PRAGMA ${name}.journal_mode = WAL; PRAGMA ${name}.synchronous = FULL`)
        return
      } catch (error) {
        if (!messageOf(error).includes('locked') || waitedMs >= busyTimeoutMs) throw error
        await delay(firstOpenRetryMs)
      }
    }
  }

  private versionOf(name: string): number {
    return this.get<{ user_version: number }>(`PRAGMA ${name}.user_version`)?.user_version ?? 0
  }

  private prepare(sql: string): StatementSyncInstance {
    const statement = this.statements.get(sql) ?? this.sqlite.prepare(sql)
    this.statements.set(sql, statement)
    return statement
  }
}

/** SQLite would make the file readable for everyone, and gives its side files the mode of this one. */
function privateFile(path: string): string {
  if (!existsSync(path)) writeFileSync(path, '', { flag: 'a', mode: 0o600 })
  return path
}

function putAsideIfDamaged(path: string, check: string): void {
  const damage = findDamage(path, check)
  if (!damage) return
  createLog(dirname(path))('database-put-aside', { path, error: damage })
  putDatabaseAside(path)
}

function findDamage(path: string, check: string): unknown {
  const sqlite = new DatabaseSync(path, { timeout: busyTimeoutMs })
  try {
    const [row] = sqlite.prepare(check).all()
    const finding = row?.quick_check
    return finding === 'ok' ? undefined : finding
  } catch (error) {
    if (isDatabaseDamage(error)) return error
    throw error
  } finally {
    sqlite.close()
  }
}
