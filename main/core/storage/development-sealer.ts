/*
 * Builds a sealer around one key that lies in the given folder. The key is loaded, or made on the
 * first run, while the sealer is being created, so a bad key fails there and not at the first
 * call. Its four methods then share that key.
 */
import { randomBytes } from 'node:crypto'
import { lstatSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { privateFileMode } from './private-files.ts'
import { developmentSealedFile, keyBytes } from './sealed-file.ts'
import { NotSealedError, unreadableStorage } from './storage-errors.ts'

export const developmentKeyPath = (folder: string) => join(folder, 'development-storage.key')

/** Has a key and a form of its own, so that a development run can never read or spoil real data. It never waits. */
export function createDevelopmentSealer(folder: string): PiecewiseSealer {
  const key = loadDevelopmentStorageKey(folder)
  return {
    encrypt: async text => developmentSealedFile.seal(key, text),
    encryptInto: (file, pieces) => developmentSealedFile.sealInto(key, file, pieces),
    decryptFrom: (file, take) => developmentSealedFile.unsealFrom(key, file, take),
    decrypt: async bytes => {
      // Foreign bytes and damaged ones get different errors: without the magic they were not
      // sealed here, with it they fail to open.
      if (!developmentSealedFile.hasMagic(bytes)) throw new NotSealedError('Not development profile ciphertext')
      const text = developmentSealedFile.unseal(key, bytes)
      if (text === undefined) throw unreadableStorage()
      return text
    },
  }
}

function loadDevelopmentStorageKey(folder: string): Buffer {
  const path = developmentKeyPath(folder)
  mkdirSync(folder, { recursive: true })
  try {
    // The flag 'wx' lets an existing key win; EEXIST is then the ordinary case of a later run.
    writeFileSync(path, randomBytes(keyBytes), { flag: 'wx', mode: privateFileMode })
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error
  }
  // A link is not followed, so it counts as no regular file and is refused.
  const stats = lstatSync(path)
  if (!stats.isFile() || stats.size !== keyBytes) throw new Error('Invalid development storage key')
  return readFileSync(path)
}
