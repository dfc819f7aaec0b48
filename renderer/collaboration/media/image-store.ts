/*
 * Loads pictures by path and shares one object URL among all who ask for the same path. `acquire`
 * finds or queues an entry, `drain` starts the most urgent ones, `start` loads them, and `fill`
 * makes the URL and lets `trim` drop old ones. An entry counts only while the map holds that very
 * object; work that ends later is discarded. The store has no timer, so its owner has to call
 * `expire` regularly.
 */
import { isLeaseOver, longestLeaseMs } from '../../../common/collaboration/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'

/**
 * The first two are goals, not hard limits: pictures in use or still loading are never trimmed. At
 * most six loads run at a time.
 */
const defaultLimits = { bytes: 128 * MiB, entries: 256, concurrency: 6 }

interface Entry {
  path: string
  /** Empty until it is loaded. */
  url: string
  bytes: number
  users: number
  /** Higher ones load first. */
  priority: number
  expires: number
  /**
   * True once loading has begun or the picture was seeded. Until then, an entry without users can
   * be dropped at no cost.
   */
  started: boolean
  ready: Deferred<string>
}

export interface ImageHandle {
  /** At the time of the call: empty while the picture loads. */
  url: string
  /**
   * Rejects if the load fails or the entry is dropped before the URL can be handed over.
   */
  ready: Promise<string>
  promote(priority: number): void
  /**
   * Must be called once the view is done, or the picture can't be trimmed. Further calls do
   * nothing.
   */
  release(): void
}

/** Object URLs of protected pictures. Each is withdrawn when its lease runs out, whether or not a view holds it. */
export class CollaborationImageStore {
  /** The least recently used comes first. */
  private readonly entries = new Map<string, Entry>()
  /**
   * May still contain entries that have been dropped; `drain` sorts them out.
   */
  private queue: Entry[] = []
  /**
   * The sum over the loaded entries in the map. Those still loading count 0.
   */
  private bytes = 0
  private running = 0

  constructor(
    private readonly load: (path: string) => Promise<Blob>,
    private readonly limits = defaultLimits,
  ) {}

  seed(path: string, image: Blob): void {
    // A path that is already known, even one still waiting to load, is left alone.
    if (!this.entries.has(path)) this.fill(this.add(path), image)
  }

  acquire(path: string, priority = 0): ImageHandle {
    const held = this.entries.get(path)
    // Dropped first, so that the lookup below finds nothing and starts a fresh load.
    if (held && isLeaseOver(held.expires, Date.now())) this.invalidate(path)
    // `NaN` would make the sorting in `drain` unreliable.
    const rank = Number.isFinite(priority) ? priority : 0
    const entry = this.entries.get(path) ?? this.enqueue(this.add(path, rank))
    let isHeld = true
    const promote = (higher: number) => {
      if (isHeld && Number.isFinite(higher)) entry.priority = Math.max(entry.priority, higher)
    }
    const release = () => {
      if (isHeld) this.release(entry)
      isHeld = false
    }
    promote(rank)
    entry.users++
    this.touch(entry)
    // The entry may be dropped between the end of the load and this callback, and its URL is
    // revoked by then.
    const ready = entry.ready.promise.then(url => (this.holds(entry) ? url : Promise.reject(cleared())))
    // A holder that has left doesn't wait for it.
    ready.catch(() => {})
    return { url: entry.url, ready, promote, release }
  }

  activePaths(): string[] {
    return [...this.entries.values()].filter(entry => entry.users > 0).map(entry => entry.path)
  }

  renew(path: string, until = Number.POSITIVE_INFINITY): void {
    const entry = this.entries.get(path)
    // The end is capped at the longest lease from now, whatever the service says. It can also move
    // closer.
    if (entry) entry.expires = Math.min(until, Date.now() + longestLeaseMs)
  }

  /** Returns the paths that it dropped. */
  expire(): string[] {
    const now = Date.now()
    const paths = [...this.entries.values()].filter(entry => isLeaseOver(entry.expires, now)).map(entry => entry.path)
    for (const path of paths) this.invalidate(path)
    return paths
  }

  invalidate(path: string): void {
    const entry = this.entries.get(path)
    if (!entry) return
    // Removed before anything else. A load under way isn't stopped, but `start` finds the entry
    // gone and ignores the picture.
    this.entries.delete(path)
    this.bytes -= entry.bytes
    if (entry.url) URL.revokeObjectURL(entry.url)
    else entry.ready.reject(cleared())
  }

  clear(): void {
    for (const path of this.entries.keys()) this.invalidate(path)
  }

  private add(path: string, priority = 0): Entry {
    const expires = Date.now() + longestLeaseMs
    const entry = { path, url: '', bytes: 0, users: 0, priority, expires, started: false, ready: deferred<string>() }
    this.entries.set(path, entry)
    return entry
  }

  private enqueue(entry: Entry): Entry {
    this.queue.push(entry)
    // Later, so that the pictures which one drawing asks for are ranked together.
    queueMicrotask(() => this.drain())
    return entry
  }

  private drain(): void {
    if (this.running >= this.limits.concurrency) return
    // Sorted only now, so a `promote` counts as long as the entry waits.
    this.queue = this.queue.filter(entry => this.holds(entry)).sort((a, b) => b.priority - a.priority)
    // With six allowed and four running, two start. `start` raises `running` before its first
    // `await`, so the next `drain` sees the places taken.
    for (const entry of this.queue.splice(0, this.limits.concurrency - this.running)) void this.start(entry)
  }

  private async start(entry: Entry): Promise<void> {
    entry.started = true
    this.running++
    try {
      const image = await this.load(entry.path)
      if (this.holds(entry)) this.fill(entry, image)
    } catch (error) {
      // Forgotten, so that the next `acquire` tries again. The test protects a newer entry that
      // may have taken the same path.
      if (this.holds(entry)) this.entries.delete(entry.path)
      entry.ready.reject(error)
    }
    this.running--
    this.drain()
  }

  private fill(entry: Entry, image: Blob): void {
    entry.started = true
    entry.url = URL.createObjectURL(image)
    entry.bytes = image.size
    this.bytes += image.size
    entry.ready.resolve(entry.url)
    this.trim()
  }

  private release(entry: Entry): void {
    entry.users--
    if (!this.holds(entry)) return
    // Nobody wants it and no request was sent, so it is cancelled. A load that has begun goes on
    // and is kept for later use.
    if (entry.users === 0 && !entry.started) this.invalidate(entry.path)
    else this.touch(entry)
    this.trim()
  }

  private trim(): void {
    // Goes from the least recently used and stops as soon as both limits are met: with 258 entries
    // and few bytes, the two oldest unused loaded ones go.
    for (const { path, users, url } of this.entries.values()) {
      if (this.bytes <= this.limits.bytes && this.entries.size <= this.limits.entries) return
      if (users === 0 && url) this.invalidate(path)
    }
  }

  private touch(entry: Entry): void {
    // Setting a key again wouldn't move it; deleting it first puts it last. The entry must still
    // be held, or this would bring a dropped one back.
    this.entries.delete(entry.path)
    this.entries.set(entry.path, entry)
  }

  private holds(entry: Entry): boolean {
    // Compares the object, not just the path, since the path may have been dropped and acquired
    // anew.
    return this.entries.get(entry.path) === entry
  }
}

function cleared(): Error {
  return new Error('Image cache cleared')
}
