import { type FileHandle, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { newId } from '../pure/clock.ts'
import { renamePatiently } from './rename-patiently.ts'

interface Replacement {
  /** Names the temporary sibling, which must never be a file that the user has in that folder. */
  prefix: string
  /** Without it the file is for this user alone. */
  mode?: number
  write(file: FileHandle): Promise<void>
  /** The last chance to leave the file as it was. */
  check?(): void
}

/** Replaces the file that the user chose in one step, and only by content that is whole. */
export async function replaceChosenFile(
  path: string,
  { prefix, mode = 0o600, write, check }: Replacement,
): Promise<void> {
  const temporary = join(dirname(path), prefix + newId())
  const file = await open(temporary, 'wx', mode)
  try {
    try {
      await write(file)
      await file.sync()
    } finally {
      await file.close()
    }
    check?.()
    await renamePatiently(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}
