import { type Clock, systemClock } from '../../lib/pure/clock.ts'

const delaysMs = [0, 250, 1000, 2000, 5000]
const longestDelayMs = 15_000
const forgottenAfterMs = 60_000

/** Brings a window back at once the first time, and ever more slowly when it keeps dying. */
export class RecoveryPace {
  private losses = 0
  private lastLossAt = 0

  constructor(private readonly clock: Clock = systemClock) {}

  nextDelayMs(): number {
    const now = this.clock.now()
    if (now - this.lastLossAt > forgottenAfterMs) this.losses = 0
    this.lastLossAt = now
    return delaysMs[this.losses++] ?? longestDelayMs
  }
}
