import type { FileHandle } from 'node:fs/promises'
import { relative } from 'node:path'
import { initialStorageProgress, type LocalStorageProgress } from '../../../common/local-storage-progress.ts'
import { logEvent } from '../log.ts'
import { backUpLegacyFile } from './legacy/legacy-backup.ts'
import { isLegacyReadError } from './legacy/legacy-secret-reader.ts'
import { isSealedFile, readPrivateFile, writePrivateFile } from './private-files.ts'
import { sealedFile } from './sealed-file.ts'
import { listSealedFiles, storageGroupOf } from './sealed-locations.ts'
import { unreadableStorage } from './storage-errors.ts'
import { obtainStorageKey } from './storage-key.ts'

export type ReportProgress = (progress: LocalStorageProgress) => void

const filesReadAtOnce = 16

interface VaultDependencies {
  root: string
  decryptLegacy(bytes: Uint8Array): Promise<string>
  signal: AbortSignal
}

/** Holds the storage key. It exists only once the files that the first screens need are known to be in order. */
export class LocalStorageVault {
  static async create(dependencies: VaultDependencies, onProgress: ReportProgress): Promise<LocalStorageVault> {
    const { root, signal } = dependencies
    signal.throwIfAborted()
    onProgress(initialStorageProgress)
    const files = await listSealedFiles(root, 'startup')
    signal.throwIfAborted()
    const vault = new LocalStorageVault(dependencies, await obtainStorageKey(root, signal))
    await vault.migrate(files, onProgress)
    onProgress({ phase: 'ready', completed: files.length, total: files.length })
    return vault
  }

  private constructor(
    private readonly dependencies: VaultDependencies,
    private readonly key: Buffer,
  ) {}

  encrypt(text: string): Buffer {
    return sealedFile.seal(this.key, text)
  }

  encryptInto(file: FileHandle, pieces: Iterable<string | Uint8Array>): Promise<void> {
    return sealedFile.sealInto(this.key, file, pieces)
  }

  decryptFrom(file: FileHandle, take: (piece: Buffer) => void): Promise<void> {
    return sealedFile.unsealFrom(this.key, file, take)
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    if (!sealedFile.hasMagic(bytes)) return this.dependencies.decryptLegacy(bytes)
    const text = sealedFile.unseal(this.key, bytes)
    if (text === undefined) throw unreadableStorage()
    return text
  }

  private async migrate(files: string[], onProgress: ReportProgress): Promise<void> {
    const { root, signal } = this.dependencies
    const keyIsProven = await this.proveKey(files)
    for (const { index, path, content } of readingAhead(files)) {
      signal.throwIfAborted()
      const progress = { phase: 'restoring', group: storageGroupOf(root, path), total: files.length } as const
      onProgress({ ...progress, completed: index })
      const isIntact = await this.migrateFile(path, await content, keyIsProven)
      if (!isIntact) logEvent('local-storage-file-damaged', { file: relative(root, path) })
      onProgress({ ...progress, completed: index + 1 })
    }
  }

  /**
   * A damaged file and a wrong key look alike, and only a file that opens tells them apart. This comes before anything
   * is sealed, or a wrong key would go on to vouch for itself. Returns false when there is nothing to try the key on.
   */
  private async proveKey(files: string[]): Promise<boolean> {
    if (files.length === 0) return false
    if ((await this.tryKeyOn(files)) === 'opens') return true
    const verdict = await this.tryKeyOn(await listSealedFiles(this.dependencies.root, 'all'))
    if (verdict === 'opens-none') throw unreadableStorage()
    return verdict === 'opens'
  }

  private async tryKeyOn(files: string[]): Promise<'opens' | 'opens-none' | 'nothing-sealed'> {
    let metSealedFile = false
    for (const path of files) {
      this.dependencies.signal.throwIfAborted()
      if (!(await isSealedFile(path))) continue
      if (sealedFile.unseal(this.key, await readPrivateFile(path)) !== undefined) return 'opens'
      metSealedFile = true
    }
    return metSealedFile ? 'opens-none' : 'nothing-sealed'
  }

  /** Returns false for a damaged file, which is left to its service. */
  private async migrateFile(path: string, bytes: Buffer, keyIsProven: boolean): Promise<boolean> {
    if (sealedFile.hasMagic(bytes)) return sealedFile.unseal(this.key, bytes) !== undefined
    try {
      await this.reseal(path, bytes)
      return true
    } catch (error) {
      // Among sound files, one that is in neither form is a sealed file that has lost its first bytes.
      if (keyIsProven && isLegacyReadError(error, 'decrypt-failed')) return false
      throw error
    }
  }

  private async reseal(path: string, legacyBytes: Buffer): Promise<void> {
    const { root, signal, decryptLegacy } = this.dependencies
    const text = await decryptLegacy(legacyBytes)
    signal.throwIfAborted()
    const sealed = this.encrypt(text)
    if (sealedFile.unseal(this.key, sealed) !== text) throw unreadableStorage()
    await backUpLegacyFile(root, path, legacyBytes)
    // The secret store may have kept us waiting for long, and an earlier version may have written meanwhile.
    if (!legacyBytes.equals(await readPrivateFile(path))) throw unreadableStorage()
    signal.throwIfAborted()
    await writePrivateFile(path, sealed)
  }
}

/** Read one by one, small files cost mostly the waits between their system calls, and the user waits with them. */
function* readingAhead(files: string[]) {
  for (let first = 0; first < files.length; first += filesReadAtOnce) {
    yield* files.slice(first, first + filesReadAtOnce).map((path, offset) => {
      const content = readPrivateFile(path)
      // A failure counts when its file's turn comes, which it may never do.
      content.catch(() => {})
      return { index: first + offset, path, content }
    })
  }
}
