import { readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fieldsOf, matches } from '../pure/records.ts'
import { hasErrorCode } from '../system-error.ts'
import { unreadableCopyPath } from './keep-unreadable-copy.ts'

/** Whether SQLite finds the file itself at fault. A failed statement brings no code. */
export function isDatabaseDamage(error: unknown): boolean {
  return matches(fieldsOf(error).message, /not a database|malformed/)
}

/** The database goes last: a new one would take in a log or a journal that still lay beside it. */
export function putDatabaseAside(path: string): void {
  const copy = unreadableCopyPath(path)
  for (const end of ['-wal', '-shm', '-journal', '']) {
    try {
      renameSync(path + end, copy + end)
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) throw error
    }
  }
}

/** For a database whose content the user wants gone. */
export function removeDatabasesPutAside(path: string): void {
  const folder = dirname(path)
  for (const name of readdirSync(folder)) {
    if (name.startsWith(`${basename(path)}.`)) rmSync(join(folder, name))
  }
}
