import { Wakeups } from './wakeups.ts'

/** The services' time. Every wait goes by it, so that a test which moves it ends them too. */
export class Clock {
  private offsetMs = 0
  private skippedMs = 0
  readonly wakeups = new Wakeups(() => performance.now() + this.skippedMs)

  readonly now = (): number => Date.now() + this.offsetMs

  /** Setting the clock back makes no wait longer. */
  advance(ms: number): void {
    this.offsetMs += ms
    this.skippedMs += Math.max(0, ms)
    this.wakeups.wakeAll()
  }

  /** Throws when the signal fires. */
  sleep(ms: number, signal: AbortSignal = new AbortController().signal): Promise<void> {
    return this.wakeups.until(() => false, { signal, waitMs: ms })
  }
}
