export const defaultCooldownSeconds = 60

/** The wait before another SMS code may be asked for. It counts to a deadline, since hidden pages get fewer ticks. */
export class CodeCooldown {
  private deadline = 0
  private ticker?: ReturnType<typeof setInterval>

  constructor(private readonly show: (secondsLeft: number) => void) {}

  begin(seconds: number): void {
    clearInterval(this.ticker)
    this.deadline = Date.now() + seconds * 1000
    this.ticker = setInterval(() => this.tick(), 1000)
    this.show(seconds)
  }

  end(): void {
    clearInterval(this.ticker)
    this.show(0)
  }

  private tick(): void {
    const secondsLeft = Math.ceil((this.deadline - Date.now()) / 1000)
    if (secondsLeft > 0) this.show(secondsLeft)
    else this.end()
  }
}
