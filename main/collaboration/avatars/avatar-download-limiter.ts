/** Runs a few downloads at once, the others in the order they came. */
export class AvatarDownloadLimiter {
  private readonly waiting = new Set<() => void>()
  private running = 0

  constructor(private readonly concurrency = 4) {
    if (!Number.isInteger(concurrency) || concurrency < 1) throw new Error('Invalid avatar concurrency')
  }

  /** The signal calls off only the waiting: a task that has begun runs to its end. */
  async run<T>(task: () => Promise<T>, signal: AbortSignal): Promise<T> {
    signal.throwIfAborted()
    if (this.running < this.concurrency) this.running++
    else await this.waitForSlot(signal)
    try {
      signal.throwIfAborted()
      return await task()
    } finally {
      this.passSlotOn()
    }
  }

  private waitForSlot(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const begin = () => {
        this.waiting.delete(begin)
        signal.removeEventListener('abort', giveUp)
        resolve()
      }
      const giveUp = () => {
        this.waiting.delete(begin)
        reject(signal.reason)
      }
      this.waiting.add(begin)
      signal.addEventListener('abort', giveUp, { once: true })
    })
  }

  private passSlotOn(): void {
    const [next] = this.waiting
    if (next) next()
    else this.running--
  }
}
