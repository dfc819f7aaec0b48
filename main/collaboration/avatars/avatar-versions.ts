/*
 * Keeps the last known version of each avatar in memory, with the time it was checked and the
 * lease it was given. An accepted answer updates the versions and renews the leases of the paths
 * asked about; changes are also written to a sealed file, from which load fills the map at the
 * next start. A version can outlive its lease: it stays known but is no longer fresh.
 */
import * as v from 'valibot'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { type AvatarChange, avatarChangeSchema, longestLeaseSeconds, readAvatarChanges } from './avatar-changes.ts'

const mostEntries = 1000
const largestFileBytes = MiB

const leaseSchema = v.object({
  checkedAt: v.pipe(v.number(), v.finite()),
  leaseMs: v.pipe(v.number(), v.gtValue(0), v.maxValue(longestLeaseSeconds * 1000)),
})

type AvatarVersion = AvatarChange & v.InferOutput<typeof leaseSchema>

interface AvatarVersionsDependencies {
  file: string
  owner: string
  sealer: Sealer
  clock: Clock
}

/** Which version each avatar has, and until when the service vouches for that. */
export class AvatarVersions {
  private readonly entries = new Map<string, AvatarVersion>()
  private readonly writes = new SerialQueue()

  constructor(private readonly dependencies: AvatarVersionsDependencies) {}

  async load(): Promise<void> {
    const { file, owner, sealer } = this.dependencies
    // Another owner or too many entries refuses the whole file, while a single bad entry is
    // skipped below.
    const schema = v.object({
      owner: v.literal(owner),
      entries: v.pipe(v.array(v.unknown()), v.maxLength(mostEntries)),
    })
    try {
      const stored = v.parse(schema, JSON.parse(await sealer.decrypt(await readFileBounded(file, largestFileBytes))))
      for (const entry of stored.entries) {
        if (v.is(avatarChangeSchema, entry) && v.is(leaseSchema, entry)) this.entries.set(entry.path, entry)
      }
    } catch {
      // Each avatar is then confirmed at its first use.
    }
  }

  find(path: string): AvatarVersion | undefined {
    return this.entries.get(path)
  }

  /** A clock that was set back doesn't lengthen a lease. */
  isFresh(path: string): boolean {
    const entry = this.entries.get(path)
    if (!entry) return false
    const ageMs = this.dependencies.clock.now() - entry.checkedAt
    return ageMs >= 0 && ageMs < entry.leaseMs
  }

  expire(path: string): void {
    const entry = this.entries.get(path)
    // Counted from zero, the age exceeds any lease by today's clock, yet the revision stays for
    // the next question.
    if (entry) this.entries.set(path, { ...entry, checkedAt: 0 })
  }

  /** Takes the service's answer about these paths, and tells which of them changed. */
  accept(answer: unknown, askedPaths: string[], watchedPaths: string[]): string[] {
    const { changes, leaseMs } = readAvatarChanges(answer, askedPaths, path => this.entries.has(path))
    // Compared before the loop overwrites the entries. A path without an entry counts as changed.
    const changed = changes.filter(change => !isSameVersion(this.entries.get(change.path), change))
    const lease = { checkedAt: this.dependencies.clock.now(), leaseMs }
    for (const path of askedPaths) {
      // A path the answer leaves out keeps its version and still gets the new lease.
      const version = changes.find(change => change.path === path) ?? this.entries.get(path)
      if (version) this.entries.set(path, { ...version, ...lease })
    }
    this.trim(new Set([...askedPaths, ...watchedPaths]))
    // A renewed lease alone isn't written, so the file may hold older check times than memory.
    if (changed.length > 0) this.save()
    return changed.map(({ path }) => path)
  }

  flush(): Promise<void> {
    return this.writes.idle()
  }

  private trim(pathsInUse: Set<string>): void {
    for (const path of this.entries.keys()) {
      // Map keys come in the order they were first added: of 1003 entries, the first three not in
      // use go.
      if (this.entries.size <= mostEntries) return
      if (!pathsInUse.has(path)) this.entries.delete(path)
    }
  }

  private save(): void {
    const { file, owner, sealer } = this.dependencies
    const text = JSON.stringify({ owner, entries: [...this.entries.values()].slice(-mostEntries) })
    // The file only spares the next start a question.
    this.writes.run(async () => writeAtomic(file, await sealer.encrypt(text))).catch(() => {})
  }
}

/**
 * Without a kept version the revisions differ, so kept.owner is read only when there is one.
 */
export function isSameVersion(kept: AvatarChange | undefined, other: AvatarChange): boolean {
  return kept?.revision === other.revision && kept.owner === other.owner
}
