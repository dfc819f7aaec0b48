import { type Deferred, deferred } from '../../../../lib/pure/waiting/deferred.ts'

const quietMs = 350
const longestWaitMs = 2000

interface DraftWriteSchedulerDependencies {
  /** Writes the whole record as it is now. */
  write: () => Promise<void>
  onError: (error: unknown) => void
}

type Timer = ReturnType<typeof setTimeout>

/** One write at a time. Changes are counted, so that a waiter is released only by a write that began after its own. */
export class DraftWriteScheduler {
  private version = 0
  private saved = 0
  private requested = 0
  private running = false
  private waiters: (Deferred<void> & { version: number })[] = []
  private quietTimer?: Timer
  private longestTimer?: Timer

  constructor(private readonly dependencies: DraftWriteSchedulerDependencies) {}

  /** Notes a change, to be written when typing pauses, or has gone on for long. */
  schedule(): void {
    this.version++
    clearTimeout(this.quietTimer)
    this.quietTimer = setTimeout(() => this.request(), quietMs)
    this.longestTimer ??= setTimeout(() => this.request(), longestWaitMs)
  }

  /** Notes a change and writes now. */
  flush(): Promise<void> {
    this.version++
    return this.flushPending()
  }

  /** Writes now, if anything is unsaved. */
  flushPending(): Promise<void> {
    this.clearTimers()
    if (this.saved === this.version) return Promise.resolve()
    const waiter = { ...deferred(), version: this.version }
    this.waiters.push(waiter)
    this.request()
    return waiter.promise
  }

  private request(): void {
    this.clearTimers()
    this.requested = this.version
    if (!this.running) void this.drain()
  }

  private async drain(): Promise<void> {
    this.running = true
    try {
      while (this.requested > this.saved) {
        const { version } = this
        await this.dependencies.write()
        this.saved = version
        for (const waiter of this.waiters) if (waiter.version <= version) waiter.resolve()
        this.waiters = this.waiters.filter(waiter => waiter.version > version)
      }
    } catch (error) {
      this.clearTimers()
      this.requested = this.saved
      for (const waiter of this.waiters.splice(0)) waiter.reject(error)
      this.dependencies.onError(error)
    } finally {
      this.running = false
    }
  }

  private clearTimers(): void {
    clearTimeout(this.quietTimer)
    clearTimeout(this.longestTimer)
    this.longestTimer = undefined
  }
}
