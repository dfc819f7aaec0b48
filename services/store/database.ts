import { DatabaseSync, type DatabaseSyncInstance, type StatementSyncInstance } from '@photostructure/sqlite'

type Value = string | number | Uint8Array | null

/** The one SQLite file. Each route family defines the tables that it owns. */
export class Database {
  private readonly connection: DatabaseSyncInstance
  private readonly statements = new Map<string, StatementSyncInstance>()

  constructor(file: string) {
    this.connection = new DatabaseSync(file)
    this.connection.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
  }

  define(tables: string): void {
    this.connection.exec(tables)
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

  /** Answers whether a row was changed. */
  run(sql: string, ...values: Value[]): boolean {
    return this.prepare(sql).run(...values).changes > 0
  }

  /** Answers the id of the new row. */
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
    }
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
