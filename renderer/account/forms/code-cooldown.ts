import { systemClock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/cooldown.ts'

export const defaultCooldownSeconds = 60

/** The wait before another SMS code may be asked for. It goes by the clock, since hidden pages get fewer ticks. */
export class CodeCooldown {
  private ticker?: ReturnType<typeof setInterval>

  constructor(private readonly show: (secondsLeft: number) => void) {}

  begin(seconds: number): void {
    clearInterval(this.ticker)
    const wait = new Cooldown(systemClock, seconds * 1000)
    this.ticker = setInterval(() => this.tick(wait), 1000)
    this.show(seconds)
  }

  end(): void {
    clearInterval(this.ticker)
    this.show(0)
  }

  private tick(wait: Cooldown): void {
    const secondsLeft = Math.ceil(wait.remainingMs / 1000)
    if (secondsLeft > 0) this.show(secondsLeft)
    else this.end()
  }
}
