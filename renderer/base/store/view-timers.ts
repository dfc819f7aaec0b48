export type CancelTimer = () => void

/** Timers that end with a signal. Those that late work asks for afterwards never start. */
export class ViewTimers {
  constructor(private readonly signal: AbortSignal) {}

  after(delayMs: number, action: () => void): CancelTimer {
    const timer = setTimeout(() => {
      cancel()
      action()
    }, delayMs)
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
