import { type FileHandle, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { newId } from '../../../lib/pure/clock.ts'

interface Replacement {
  /** Names the temporary sibling, which must never be a file that the user has in that folder. */
  kind: 'citation' | 'download'
  write(file: FileHandle): Promise<void>
  /** The last chance to leave the file as it was. */
  check(): void
}

/** Replaces the file that the user chose in one step, and only by content that is whole. */
export async function replaceChosenFile(path: string, { kind, write, check }: Replacement): Promise<void> {
  const temporary = join(dirname(path), `.vrd-${kind}-${newId()}`)
  const file = await open(temporary, 'wx', 0o600)
  try {
    try {
      await write(file)
      await file.sync()
    } finally {
      await file.close()
    }
    check()
    await rename(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}
