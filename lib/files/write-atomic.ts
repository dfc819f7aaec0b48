import { type FileHandle, mkdir, open, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { unlessMissing } from '../system-error.ts'
import { renamePatiently } from './rename-patiently.ts'

interface WriteOptions {
  /** Comes when nothing has changed yet, and calls the write off by failing. */
  lastCheck?(): void | Promise<void>
  /** Stands in for the replacement of the old file. */
  move?(temporary: string, path: string): Promise<void>
}

/**
 * Replaces a private file so that a crash leaves the old content or the new, never a part of either.
 * The temporary sibling has one fixed name, so that crashes leave no litter: a path must have one writer at a time.
 */
export async function writeAtomic(
  path: string,
  data: string | Uint8Array | ((file: FileHandle) => Promise<void>),
  { lastCheck, move = renamePatiently }: WriteOptions = {},
): Promise<void> {
  const temporary = `${path}.tmp`
  const file = await createWithFolder(temporary)
  try {
    try {
      await (typeof data === 'function' ? data(file) : file.writeFile(data))
      await file.sync()
    } finally {
      await file.close()
    }
    await lastCheck?.()
    await move(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

async function createWithFolder(path: string) {
  const file = await unlessMissing(open(path, 'w', 0o600))
  if (file) return file
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  return open(path, 'w', 0o600)
}
