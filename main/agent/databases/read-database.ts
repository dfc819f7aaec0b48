export const stateDatabase = 'state_5.sqlite'
export const historyDatabase = 'thread_history_1.sqlite'

/** Values are always bound: a thread's id may come from another device. */
export type Query = (sql: string, ...values: string[]) => Record<string, unknown>[]

/** A runtime locks readers out only briefly, as when it opens or closes a database. The wait holds the main thread. */
const busyTimeoutMs = 1000

/** Reads one consistent state of a database that belongs to the runtime. */
export async function readDatabase<T>(path: string, read: (query: Query) => T | Promise<T>): Promise<T> {
  // The native library isn't needed for the first page.
  const { DatabaseSync } = await import('@photostructure/sqlite')
  const database = new DatabaseSync(path, { readOnly: true, timeout: busyTimeoutMs })
  try {
    database.exec('BEGIN')
    return await read((sql, ...values) => database.prepare(sql).all(...values))
  } finally {
    // A close only takes effect once the statements are garbage-collected, and until then the read lock would stay.
    if (database.isTransaction) database.exec('ROLLBACK')
    database.close()
  }
}
