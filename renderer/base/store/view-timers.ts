export type CancelTimer = () => void

/** Some 25 days. The browser fires a longer timer at once. */
const longestDelayMs = 2 ** 31 - 1

/** Timers that end with a signal. Those that late work asks for afterwards never start. */
export class ViewTimers {
  constructor(private readonly signal: AbortSignal) {}

  /** A delay beyond the longest is cut, so whoever waits for a date has to look at the clock again. */
  after(delayMs: number, action: () => void): CancelTimer {
    const fire = () => {
      cancel()
      action()
    }
    const timer = setTimeout(fire, Math.min(delayMs, longestDelayMs))
    const cancel = this.keep(() => clearTimeout(timer))
    return cancel
  }

  every(intervalMs: number, action: () => void): CancelTimer {
    const timer = setInterval(action, intervalMs)
    return this.keep(() => clearInterval(timer))
  }

  private keep(clear: () => void): CancelTimer {
    const cancel = () => {
      clear()
      this.signal.removeEventListener('abort', cancel)
    }
    if (this.signal.aborted) clear()
    else this.signal.addEventListener('abort', cancel)
    return cancel
  }
}
