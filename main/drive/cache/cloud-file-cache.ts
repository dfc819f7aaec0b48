import { readdir, realpath, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { KeyedSingleFlight, SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import type { ObjectStorage } from '../storage/object-storage.ts'
import {
  accountFolder,
  type CachedDriveFile,
  cacheError,
  type DriveFileRequest,
  entryFor,
  findRecord,
  isAccountFolder,
  keyIn,
  leaseLifetimeMs,
  leasePath,
  metaPath,
  roleOf,
} from './cache-entry.ts'
import { CacheSweep, type SweepResult } from './cache-sweep.ts'
import { downloadEntry, findCached, tooLargeError } from './entry-files.ts'
import { EntryUses } from './entry-uses.ts'

interface CloudFileCacheDependencies {
  root: string
  accountKey(): string
  storage: Pick<ObjectStorage, 'download'>
  clock: Clock
  /** For each account. */
  maxBytes?: number
  maxAgeMs?: number
}

export interface LeasedDriveFile {
  file: CachedDriveFile
  release(): void
}

export interface UploadSourceLease {
  /** Unless the upload is done, the source stays for a week, across restarts, for the next try. */
  finish(done: boolean): Promise<void>
}

const largestCachedFileBytes = 512 * MiB
const longestUrlLength = 8192
const weekMs = 7 * 24 * 3_600_000

/** Local copies of drive files, one folder for each account. `README.md` says what keeps and what removes them. */
export class CloudFileCache {
  private readonly uses = new EntryUses()
  private readonly downloads = new KeyedSingleFlight<CachedDriveFile>()
  private readonly clears = new KeyedSingleFlight<void>()
  private readonly sweeps = new SingleFlight<SweepResult>()
  /** By folder. Aborted when its clear begins, and dropped when that has ended. */
  private readonly generations = new Map<string, AbortController>()
  /** From the path of a lease file to its expiry. */
  private readonly uploadLeases = new Map<string, number>()

  constructor(private readonly dependencies: CloudFileCacheDependencies) {}

  /** Fires when the current account's folder is cleared. Work that began before must not fill the folder again. */
  get signal(): AbortSignal {
    return this.generationOf(this.currentFolder).signal
  }

  /** The file isn't swept until it is released. */
  async getOrFetchLeased(request: DriveFileRequest): Promise<LeasedDriveFile> {
    const { storage, clock } = this.dependencies
    const { downloadUrl, sizeBytes = 0, maxBytes: limitBytes = largestCachedFileBytes } = request
    if (downloadUrl.href.length > longestUrlLength) throw cacheError('云盘下载地址无效。')
    if (!isIntegerBetween(sizeBytes, 0, limitBytes)) throw tooLargeError()
    const { signal } = this
    const entry = entryFor(this.currentFolder, request)
    const release = await this.uses.hold(entry.cacheKey)
    try {
      const now = new Date(clock.now())
      const cached = await findCached(entry, request, now)
      signal.throwIfAborted()
      const download = () => downloadEntry(entry, request, { storage, limitBytes, now, signal })
      const file = cached ?? (await this.downloads.run(entry.cacheKey, download))
      signal.throwIfAborted()
      // The next served file starts another sweep.
      this.sweep().catch(() => {})
      return { file, release }
    } catch (error) {
      release()
      throw signal.aborted ? signal.reason : error
    }
  }

  /** Keeps a cached file that is being uploaded. Returns nothing for any other path. */
  async leaseUploadSource(path: string, leaseKey: string): Promise<UploadSourceLease | undefined> {
    const folder = this.currentFolder
    if (roleOf(basename(path)) !== 'data') return undefined
    // A transfer names its sources by their real folders, and the cache's own may lie behind a link.
    if (dirname(path) !== folder && dirname(path) !== (await unlessMissing(realpath(folder)))) return undefined
    const cacheKey = keyIn(basename(path))
    const lease = leasePath(folder, cacheKey, leaseKey)
    const release = await this.uses.hold(cacheKey)
    try {
      if ((await findRecord(metaPath(folder, cacheKey)))?.cacheKey !== cacheKey)
        throw cacheError('云盘上传源缓存无效。')
      await stat(path)
      const expiresAt = this.dependencies.clock.now() + leaseLifetimeMs
      await writeAtomic(lease, JSON.stringify({ expiresAt }))
      this.uploadLeases.set(lease, expiresAt)
    } catch (error) {
      release()
      throw error
    }
    const finish = async (done: boolean) => {
      try {
        if (done) await this.dropLease(lease)
      } finally {
        release()
      }
    }
    let finishing: Promise<void> | undefined
    return {
      finish: done => {
        finishing ??= finish(done)
        return finishing
      },
    }
  }

  /** Every account's folder: nothing clears that of an account whose session ran out before another signed in. */
  sweep(): Promise<SweepResult> {
    const { root, clock, maxBytes = 2 * GiB, maxAgeMs = weekMs } = this.dependencies
    return this.sweeps.run(async () => {
      const now = clock.now()
      for (const [lease, expiresAt] of this.uploadLeases) {
        if (expiresAt <= now) this.uploadLeases.delete(lease)
      }
      const isLeased = (cacheKey: string) =>
        [...this.uploadLeases.keys()].some(lease => keyIn(basename(lease)) === cacheKey)
      const limits = { uses: this.uses, isLeased, now, maxBytes, maxAgeMs }
      const result = { removed: 0, bytes: 0 }
      for (const name of (await unlessMissing(readdir(root))) ?? []) {
        if (!isAccountFolder(name)) continue
        const folder = join(root, name)
        const { removed, bytes } = await new CacheSweep({ ...limits, folder }).run()
        result.removed += removed
        result.bytes += bytes
      }
      return result
    })
  }

  /** Downloads are broken off, so that a large one doesn't hold up a sign-out. */
  clearAccount(accountKey = this.dependencies.accountKey()): Promise<void> {
    const folder = accountFolder(this.dependencies.root, accountKey)
    return this.clears.run(folder, async () => {
      this.generationOf(folder).abort(cacheError('账户缓存已清理，请重新读取文件。'))
      try {
        await this.downloads.settled()
        await rm(folder, { recursive: true, force: true })
      } finally {
        for (const lease of this.uploadLeases.keys()) {
          if (dirname(lease) === folder) this.uploadLeases.delete(lease)
        }
        this.generations.delete(folder)
      }
    })
  }

  private get currentFolder(): string {
    return accountFolder(this.dependencies.root, this.dependencies.accountKey())
  }

  private generationOf(folder: string): AbortController {
    const generation = this.generations.get(folder) ?? new AbortController()
    this.generations.set(folder, generation)
    return generation
  }

  private async dropLease(lease: string): Promise<void> {
    await rm(lease, { force: true })
    this.uploadLeases.delete(lease)
  }
}
