import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { unlessMissing } from '../../../lib/system-error.ts'
import {
  createPrivateFile,
  ensurePrivateDirectory,
  isSealedFile,
  privateFileMode,
  readPrivateFile,
  restrictMode,
} from './private-files.ts'
import { keyBytes } from './sealed-file.ts'
import { listSealedFiles } from './sealed-locations.ts'
import { unreadableStorage } from './storage-errors.ts'

/** The key is made once for a user-data folder and never replaced: whatever is wrong with it, it stays as it is. */
export async function obtainStorageKey(root: string, signal: AbortSignal): Promise<Buffer> {
  const folder = join(root, 'local-secrets')
  const path = join(folder, 'storage.key')
  await ensurePrivateDirectory(folder)
  let key = await findKey(path)
  if (!key) {
    // A new key would pass the user's data off as damaged, when all it needs is its old key back.
    if (await holdsSealedData(root, signal)) throw unreadableStorage()
    await createPrivateFile(path, randomBytes(keyBytes))
    key = await findKey(path)
  }
  if (key?.length !== keyBytes) throw unreadableStorage()
  await restrictMode(path, privateFileMode)
  return key
}

function findKey(path: string): Promise<Buffer | undefined> {
  return unlessMissing(readPrivateFile(path)).catch(error => {
    throw unreadableStorage(error)
  })
}

async function holdsSealedData(root: string, signal: AbortSignal): Promise<boolean> {
  for (const path of await listSealedFiles(root, 'all')) {
    signal.throwIfAborted()
    if (await isSealedFile(path)) return true
  }
  return false
}
