/*
 * Writes and reads files and folders meant for their owner alone. Writers fill a temporary sibling
 * and then give it the final name; readers work on an open handle that is checked first and closed
 * afterwards.
 */
import { chmod, type FileHandle, link, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { openWithoutFollowing } from '../../../lib/files/read-bounded.ts'
import { syncDirectory } from '../../../lib/files/sync-directory.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { sealedFile } from './sealed-file.ts'
import { unreadableStorage } from './storage-errors.ts'

export const privateFileMode = 0o600
const privateFolderMode = 0o700

/** The file appears whole or not at all. With `linkOnly`, one that exists stays, and the write fails with EEXIST. */
export async function writePrivateFile(path: string, bytes: Uint8Array, { linkOnly = false } = {}): Promise<void> {
  // Lies in the same folder, because neither a rename nor a hard link can cross file systems.
  const sibling = `${path}.local-key-tmp-${newId()}`
  try {
    // Flushed before it gets its name, or a crash could leave the name on unfinished content.
    await writeFile(sibling, bytes, { flag: 'wx', mode: privateFileMode, flush: true })
    await (linkOnly ? link : rename)(sibling, path)
  } finally {
    // After a link this removes the second name; after a rename nothing is left, which `force`
    // tolerates.
    await rm(sibling, { force: true })
  }
  await syncDirectory(dirname(path))
}

/** Returns false when the file was there already. */
export async function createPrivateFile(path: string, bytes: Uint8Array): Promise<boolean> {
  try {
    await writePrivateFile(path, bytes, { linkOnly: true })
    return true
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false
    throw error
  }
}

export function readPrivateFile(path: string): Promise<Buffer> {
  return withRegularFile(path, file => file.readFile())
}

/** Reads only the first bytes: an attachment may have a hundred megabytes. */
export function isSealedFile(path: string): Promise<boolean> {
  const { length } = sealedFile.magic
  return withRegularFile(path, async file => {
    // A file shorter than the magic is judged by the bytes it gave, not by the buffer's padding.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    return sealedFile.hasMagic(buffer.subarray(0, bytesRead))
  })
}

async function withRegularFile<T>(path: string, read: (file: FileHandle) => Promise<T>): Promise<T> {
  const file = await openWithoutFollowing(path)
  try {
    if (!(await file.stat()).isFile()) throw unreadableStorage()
    return await read(file)
  } finally {
    await file.close()
  }
}

export async function ensurePrivateDirectory(path: string): Promise<void> {
  const created = await mkdir(path, { recursive: true, mode: privateFolderMode }).catch(error => {
    throw hasErrorCode(error, 'EEXIST') ? unreadableStorage(error) : error
  })
  // `mkdir` accepts a link to a folder, so the path itself is looked at before its mode is
  // changed.
  if (!(await lstat(path)).isDirectory()) throw unreadableStorage()
  // The mode given to `mkdir` does not reach a folder that existed.
  await restrictMode(path, privateFolderMode)
  if (created) await syncDirectory(dirname(path))
}

export async function restrictMode(path: string, mode: number): Promise<void> {
  if (process.platform !== 'win32') await chmod(path, mode)
}
