import { rename } from 'node:fs/promises'
import { fieldsOf, matches } from '../pure/records.ts'
import { unlessMissing } from '../system-error.ts'
import { unreadableCopyPath } from './keep-unreadable-copy.ts'

/** Whether SQLite finds the file itself at fault. A failed statement brings no code. */
export function isDatabaseDamage(error: unknown): boolean {
  return matches(fieldsOf(error).message, /not a database|malformed/)
}

/** The database goes last: a new one would take in a log that still lay beside it. */
export async function putDatabaseAside(path: string): Promise<void> {
  const copy = unreadableCopyPath(path)
  for (const end of ['-wal', '-shm', '']) await unlessMissing(rename(path + end, copy + end))
}
