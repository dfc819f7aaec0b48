/*
 * Gives a test one user-data folder and a way to start the storage on it again and again, as
 * successive launches would. Each start builds a new LocalStorage over the same root, so what
 * carries over is what lies on disk, next to the shared decrypt mock and the list of progress
 * records. A test usually puts raw files in place, starts a process, and then looks at files,
 * progress or warnings.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { LocalStorageProgress } from '../../../common/local-storage-progress.ts'
import type { LegacySecrets } from '../../../shell/index.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { legacySecrets } from './legacy/legacy-secrets.fixture.ts'
import { LocalStorage } from './local-storage.ts'

export const keyFile = 'local-secrets/storage.key'
export const unreadableKey = {
  code: 'LOCAL_STORAGE_UNAVAILABLE',
  message: '本地加密密钥或数据无法读取。原数据已保留，请恢复数据目录及其密钥后重试。',
}

/** A user-data folder, and the processes that run on it one after the other. */
export async function aProfile(folder?: string) {
  const root = folder ?? (await temporaryFolder())
  const secrets = { decrypt: vi.fn<LegacySecrets['decrypt']>(legacySecrets.decrypt) }
  const progress: LocalStorageProgress[] = []
  const report = (record: LocalStorageProgress) => void progress.push(record)
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warnings.mockRestore())

  const newProcess = () => new LocalStorage(root, secrets)
  async function start() {
    const storage = newProcess()
    // Emptied in place, because tests hold this very array: after a start it has the records of
    // that start alone.
    progress.length = 0
    await storage.open(report)
    return storage
  }
  async function put(path: string, content: string | Uint8Array) {
    await mkdir(dirname(join(root, path)), { recursive: true })
    await writeFile(join(root, path), content)
  }
  return {
    root,
    secrets,
    progress,
    report,
    newProcess,
    start,
    put,
    get: (path: string) => readFile(join(root, path)),
    logged: () => warnings.mock.calls.map(([line]) => JSON.parse(line)),
    async seal(...paths: string[]) {
      const { sealer } = await start()
      // The text is derived from the path, so a test can tell which file it decrypted:
      // `account.encrypted` holds `text of account.encrypted`.
      for (const path of paths) await put(path, await sealer.encrypt(`text of ${path}`))
    },
  }
}
