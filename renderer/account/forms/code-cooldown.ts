import { systemClock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import type { CancelTimer, ViewTimers } from '../../base/index.ts'

export const defaultCooldownSeconds = 60

/** The wait before another SMS code may be asked for. It goes by the clock, since hidden pages get fewer ticks. */
export class CodeCooldown {
  private stopTicking?: CancelTimer

  constructor(
    private readonly timers: ViewTimers,
    private readonly show: (secondsLeft: number) => void,
  ) {}

  begin(seconds: number): void {
    this.stopTicking?.()
    const wait = new Cooldown(systemClock, seconds * 1000)
    this.stopTicking = this.timers.every(1000, () => this.tick(wait))
    this.show(seconds)
  }

  end(): void {
    this.stopTicking?.()
    this.show(0)
  }

  private tick(wait: Cooldown): void {
    const secondsLeft = Math.ceil(wait.remainingMs / 1000)
    if (secondsLeft > 0) this.show(secondsLeft)
    else this.end()
  }
}
