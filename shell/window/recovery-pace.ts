import { type Clock, systemClock } from '../../lib/pure/clock.ts'

const DELAYS_MS = [0, 250, 1000, 2000, 5000]
const LONGEST_DELAY_MS = 15_000
const FORGOTTEN_AFTER_MS = 60_000

/** Brings a window back at once the first time, and ever more slowly when it keeps dying. */
export class RecoveryPace {
  private losses = 0
  private lastLossAt = 0

  constructor(private readonly clock: Clock = systemClock) {}

  nextDelayMs(): number {
    const now = this.clock.now()
    if (now - this.lastLossAt > FORGOTTEN_AFTER_MS) this.losses = 0
    this.lastLossAt = now
    return DELAYS_MS[this.losses++] ?? LONGEST_DELAY_MS
  }
}
