/*
 * Lists one account's cache folder, groups its files by cache key and removes what may go. Leases
 * are read first, because evict relies on them for each later removal. Metadata is then paired
 * with its data, leftovers are removed by age alone, and the complete entries are trimmed by age
 * and total size. Both kinds of removal pass through evict, which refuses entries that are leased
 * or in use and keeps the count.
 */
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '../../../lib/system-error.ts'
import { findRecord, keyIn, leaseLifetimeMs, metaPath, roleOf } from './cache-entry.ts'
import type { EntryUses } from './entry-uses.ts'

export interface SweepResult {
  /**
   * Counts groups, not files: an entry of metadata and data adds one.
   */
  removed: number
  bytes: number
}

interface SweepDependencies {
  folder: string
  uses: EntryUses
  /** Whether an upload has leased the entry in this run, which may be after the folder was listed. */
  isLeased(cacheKey: string): boolean
  now: number
  maxBytes: number
  maxAgeMs: number
}

/** Files that go together: an entry, or a single stray. */
interface Group {
  cacheKey: string
  paths: string[]
  sizeBytes: number
  usedAt: number
}

/** One pass over an account's folder: what is broken or old goes, and then the least recently used until it fits. */
export class CacheSweep {
  private readonly result: SweepResult = { removed: 0, bytes: 0 }
  private readonly leasedOnDisk = new Set<string>()

  constructor(private readonly dependencies: SweepDependencies) {}

  async run(): Promise<SweepResult> {
    const names = (await unlessMissing(readdir(this.dependencies.folder))) ?? []
    const withRole = (role: ReturnType<typeof roleOf>) => names.filter(name => roleOf(name) === role)
    for (const name of withRole('lease')) await this.readLease(name)

    const data = new Map<string, string[]>()
    for (const name of withRole('data')) data.set(keyIn(name), [...(data.get(keyIn(name)) ?? []), name])
    const entries: Group[] = []
    for (const cacheKey of withRole('meta').map(keyIn)) {
      // A file that was renamed in the drive is here under both of its names.
      const entry = await this.readEntry(cacheKey, data.get(cacheKey) ?? [])
      if (!entry) continue
      entries.push(entry)
      // What stays in the map has no usable metadata and is treated as stray below.
      data.delete(cacheKey)
    }

    // An unfinished download is among these, so strays get the full age limit instead of going at
    // once. Their sizes don't count towards maxBytes.
    for (const name of [...withRole('other'), ...[...data.values()].flat()]) {
      const stray = await this.measure(keyIn(name), [name])
      if (this.isOld(stray)) await this.evict(stray)
    }
    await this.trim(entries)
    return this.result
  }

  private async readLease(name: string): Promise<void> {
    const { folder, now, isLeased } = this.dependencies
    const { expiresAt } = (await findRecord(join(folder, name))) ?? {}
    // An expiry further ahead than a whole lease can't be right by this clock and would hold the
    // entry too long. With now at day 8, day 9 is accepted, but day 20 is beyond day 15 and is
    // not.
    if (typeof expiresAt === 'number' && expiresAt > now && expiresAt <= now + leaseLifetimeMs) {
      this.leasedOnDisk.add(keyIn(name))
    } else if (!isLeased(keyIn(name))) {
      await rm(join(folder, name), { force: true })
    }
  }

  /** Metadata that is unreadable or without its data is removed. */
  private async readEntry(cacheKey: string, dataNames: string[]): Promise<Group | undefined> {
    const path = metaPath(this.dependencies.folder, cacheKey)
    const data = await this.measure(cacheKey, dataNames)
    // Metadata comes first, so that a removal that stops halfway leaves data that is no longer
    // served, and a later sweep finds it as a stray.
    if (data.paths.length > 0 && (await findRecord(path))?.cacheKey) return { ...data, paths: [path, ...data.paths] }
    // Only the metadata goes here, whatever its age. Any data stays in the caller's map and waits
    // for the age limit.
    await this.evict({ cacheKey, paths: [path], sizeBytes: 0, usedAt: 0 })
    return undefined
  }

  private async trim(entries: Group[]): Promise<void> {
    let totalBytes = entries.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0)
    for (const entry of entries.toSorted((one, other) => one.usedAt - other.usedAt)) {
      const mustGo = this.isOld(entry) || totalBytes > this.dependencies.maxBytes
      // The total falls only when the entry really went. With four entries of 4 bytes and a limit
      // of 12, a held oldest one leaves the total at 16, so the next one goes; at 12 the trimming
      // stops.
      if (mustGo && (await this.evict(entry))) totalBytes -= entry.sizeBytes
    }
  }

  private async evict({ cacheKey, paths, sizeBytes }: Group): Promise<boolean> {
    const { uses, isLeased } = this.dependencies
    const remove = async () => {
      for (const path of paths) await rm(path, { force: true })
    }
    if (this.leasedOnDisk.has(cacheKey) || isLeased(cacheKey) || !(await uses.evict(cacheKey, remove))) return false
    this.result.removed++
    this.result.bytes += sizeBytes
    return true
  }

  private async measure(cacheKey: string, names: string[]): Promise<Group> {
    const group: Group = { cacheKey, paths: [], sizeBytes: 0, usedAt: 0 }
    for (const path of names.map(name => join(this.dependencies.folder, name))) {
      const stats = await unlessMissing(stat(path))
      if (!stats?.isFile()) continue
      group.paths.push(path)
      group.sizeBytes += stats.size
      // The latest time counts for the whole group, so using a file under one name keeps its other
      // name too.
      group.usedAt = Math.max(group.usedAt, stats.mtimeMs)
    }
    return group
  }

  private isOld({ paths, usedAt }: Group): boolean {
    // A group without files has usedAt 0 and would look ancient; the length check keeps it from
    // being evicted and counted.
    return paths.length > 0 && this.dependencies.now - usedAt > this.dependencies.maxAgeMs
  }
}
