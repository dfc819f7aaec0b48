import type { Clock } from '../clock.ts'

/** A time in which something must not be done again. */
export class Cooldown {
  private readonly startedAt: number

  constructor(
    private readonly clock: Clock,
    private readonly durationMs: number,
  ) {
    this.startedAt = clock.now()
  }

  /** A clock that is set back past its start ends it: else a minute could last for days. */
  get remainingMs(): number {
    const elapsedMs = this.clock.now() - this.startedAt
    return elapsedMs < 0 ? 0 : Math.max(0, this.durationMs - elapsedMs)
  }

  get isRunning(): boolean {
    return this.remainingMs > 0
  }
}
