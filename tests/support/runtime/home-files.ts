import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'

const files = { state: 'state_5.sqlite', history: 'thread_history_1.sqlite' }

/** Reads one of a home's databases the way the desktop does: by itself, read-only, while runtimes may be at work. */
export function query(home: string, file: keyof typeof files, sql: string, ...values: string[]): unknown[] {
  const database = new DatabaseSync(join(home, files[file]), { readOnly: true, timeout: 5000 })
  try {
    return database
      .prepare(sql)
      .all(...values)
      .map(row => ({ ...row }))
  } finally {
    database.close()
  }
}

export interface RolloutLine {
  type: string
  ordinal?: number
  payload: { id?: string; status?: string; item?: { id: string }; dynamic_tools?: { name: string }[] }
}

export function readRollout(path: string): RolloutLine[] {
  return readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map(line => JSON.parse(line))
}
