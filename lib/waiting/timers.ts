/** The timers of one service: none keeps the process alive, and all end with `close`. */
export class Timers {
  private readonly running = new Set<NodeJS.Timeout>()
  private closed = false

  /** Returns the function that cancels the timer. */
  after(delayMs: number, action: () => void): () => void {
    const cancel = this.keep(
      setTimeout(() => {
        cancel()
        action()
      }, delayMs),
    )
    return cancel
  }

  every(intervalMs: number, action: () => void): () => void {
    return this.keep(setInterval(action, intervalMs))
  }

  /** Also refuses the timers that late work asks for. */
  close(): void {
    this.closed = true
    for (const timer of this.running) clearTimeout(timer)
    this.running.clear()
  }

  private keep(timer: NodeJS.Timeout): () => void {
    const cancel = () => {
      clearTimeout(timer)
      this.running.delete(timer)
    }
    this.running.add(timer.unref())
    if (this.closed) cancel()
    return cancel
  }
}
