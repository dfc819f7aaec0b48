import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import type { DatabaseSyncInstance, StatementSyncInstance } from '@photostructure/sqlite'

export const stateDatabase = 'state_5.sqlite'
export const historyDatabase = 'thread_history_1.sqlite'

/** Values are always bound: a thread's id may come from another device. */
export type Query = (sql: string, ...values: string[]) => Record<string, unknown>[]

/** Takes the version that it reads: two readings of the same version find the same. */
type Read<T> = (query: Query, version: string) => T | Promise<T>

/** A runtime locks readers out only briefly, as when it opens or closes a database. The wait holds the main thread. */
const busyTimeoutMs = 1000

/** Reads one consistent state of a database that belongs to the runtime. */
export async function readDatabase<T>(path: string, read: Read<T>): Promise<T> {
  const connection = (await takeIdle(path)) ?? (await Connection.open(path))
  try {
    const result = await connection.readOnce(read)
    if (!idle.has(path)) idle.set(path, connection)
    return result
  } finally {
    if (idle.get(path) !== connection) connection.close()
  }
}

/**
 * One for each database that was read. Opening takes a hundred times as long as a read, and a closed connection keeps
 * its memory and its files until its statements are garbage-collected.
 */
const idle = new Map<string, Connection>()

async function takeIdle(path: string): Promise<Connection | undefined> {
  const files = await identityOf(path)
  const connection = idle.get(path)
  idle.delete(path)
  if (connection?.files === files) return connection
  connection?.close()
  return undefined
}

/** Changes when the database was deleted, or another put in its place, which an open connection wouldn't notice. */
async function identityOf(path: string): Promise<string> {
  const inodes = [path, `${path}-wal`].map(file =>
    stat(file).then(
      ({ ino }) => ino,
      () => 0,
    ),
  )
  return (await Promise.all(inodes)).join()
}

class Connection {
  private readonly id = randomUUID()
  private readonly statements = new Map<string, StatementSyncInstance>()

  private constructor(
    private readonly database: DatabaseSyncInstance,
    readonly files: string,
  ) {}

  static async open(path: string): Promise<Connection> {
    // The native library isn't needed for the first page.
    const { DatabaseSync } = await import('@photostructure/sqlite')
    const database = new DatabaseSync(path, { readOnly: true, timeout: busyTimeoutMs })
    return new Connection(database, await identityOf(path))
  }

  async readOnce<T>(read: Read<T>): Promise<T> {
    const query: Query = (sql, ...values) => this.prepare(sql).all(...values)
    this.database.exec('BEGIN')
    try {
      // SQLite counts the writes of others, for each connection from another start.
      const [writes] = query('PRAGMA data_version')
      return await read(query, `${this.id} ${writes?.data_version}`)
    } finally {
      if (this.database.isTransaction) this.database.exec('ROLLBACK')
    }
  }

  close(): void {
    this.statements.clear()
    this.database.close()
  }

  private prepare(sql: string): StatementSyncInstance {
    const statement = this.statements.get(sql) ?? this.database.prepare(sql)
    this.statements.set(sql, statement)
    return statement
  }
}
