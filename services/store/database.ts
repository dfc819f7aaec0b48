import { DatabaseSync, type DatabaseSyncInstance, type StatementSyncInstance } from '@photostructure/sqlite'
import { sha256 } from './tokens.ts'

type Value = string | number | Uint8Array | null

/** The one SQLite file. Each route family defines the tables that it owns, and `tables.ts` lists them. */
export class Database {
  private readonly connection: DatabaseSyncInstance
  private readonly statements = new Map<string, StatementSyncInstance>()
  private isWipeDue = false

  constructor(file: string) {
    this.connection = new DatabaseSync(file)
    this.connection.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
    this.connection.exec('PRAGMA secure_delete = ON')
  }

  /** Makes the tables in an empty file. Returns false, and changes nothing, if the file was made from other ones. */
  define(tables: string[]): boolean {
    const definitions = tables.join(';')
    const version = versionOf(definitions)
    if (this.figure('SELECT count(*) FROM sqlite_schema') === 0) {
      this.transaction(() => this.connection.exec(`${definitions}; PRAGMA user_version = ${version}`))
    }
    return this.figure('PRAGMA user_version') === version
  }

  find<Row>(sql: string, ...values: Value[]): Row | undefined {
    return this.prepare(sql).get(...values)
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.prepare(sql).all(...values)
  }

  /** The single figure that a query such as `SELECT count(*)` gives; 0 when there is none. */
  figure(sql: string, ...values: Value[]): number {
    return Number(Object.values(this.find<object>(sql, ...values) ?? {})[0] ?? 0)
  }

  /** Returns whether a row was changed. */
  run(sql: string, ...values: Value[]): boolean {
    return this.prepare(sql).run(...values).changes > 0
  }

  /** Returns the id of the new row. */
  insert(sql: string, ...values: Value[]): number {
    return Number(this.prepare(sql).run(...values).lastInsertRowid)
  }

  transaction<Result>(work: () => Result): Result {
    // A savepoint, unlike BEGIN, may lie inside another one.
    this.connection.exec('SAVEPOINT work')
    try {
      return work()
    } catch (error) {
      this.connection.exec('ROLLBACK TO work')
      throw error
    } finally {
      this.connection.exec('RELEASE work')
      if (this.isWipeDue) this.wipeDeleted()
    }
  }

  /** The log keeps each earlier state of a row, also a secret that was deleted. It is emptied once no transaction is open. */
  wipeDeleted(): void {
    this.isWipeDue = this.connection.isTransaction
    if (!this.isWipeDue) this.connection.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  }

  close(): void {
    this.connection.close()
  }

  private prepare(sql: string): StatementSyncInstance {
    const statement = this.statements.get(sql) ?? this.connection.prepare(sql)
    this.statements.set(sql, statement)
    return statement
  }
}

/** As much of a hash as SQLite's header has room for. Breaking a line elsewhere doesn't change it. */
function versionOf(definitions: string): number {
  return Buffer.from(sha256(definitions.replaceAll(/\s/g, '')), 'hex').readInt32BE()
}
