import { randomUUID } from 'node:crypto'
import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Database } from './database.ts'

/** There are no migrations: a folder whose database has other tables is put aside, and a new one takes its place. */
export function openDataFolder(folder: string, tables: string[], onPutAside: (folder: string) => void): Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const database = new Database(join(folder, 'services.sqlite'))
  if (database.define(tables)) return database
  database.close()
  const aside = `${folder}-${new Date().toISOString().replaceAll(/[:.]/g, '-')}`
  renameSync(folder, aside)
  onPutAside(aside)
  return openDataFolder(folder, tables, onPutAside)
}

/** A new id for each start, left where only this user can read it. */
export function drawRunId(folder: string): string {
  const runId = randomUUID()
  writeFileSync(join(folder, 'run-id'), runId, { mode: 0o600 })
  return runId
}
