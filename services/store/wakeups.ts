/** Where held requests wait. Whoever changes something wakes them all, and each looks again for itself. */
export class Wakeups {
  private readonly sleepers = new Set<() => void>()

  /** @param elapsedMs A time that never goes back. */
  constructor(private readonly elapsedMs: () => number) {}

  wakeAll(): void {
    for (const wake of this.sleepers) wake()
  }

  /** Ends when `ready` holds or the time is over; throws when the signal fires. */
  async until(ready: () => boolean, { signal, waitMs }: { signal: AbortSignal; waitMs?: number }): Promise<void> {
    const deadline = this.elapsedMs() + (waitMs ?? Number.POSITIVE_INFINITY)
    signal.throwIfAborted()
    while (!ready() && this.elapsedMs() < deadline) {
      await this.next({ signal, waitMs: deadline - this.elapsedMs() })
      signal.throwIfAborted()
    }
  }

  /** Ends at the next wakeup, when the time is over or when the signal fires. */
  next({ signal, waitMs }: { signal: AbortSignal; waitMs: number }): Promise<void> {
    return new Promise(resolve => {
      const wake = () => {
        clearTimeout(timer)
        this.sleepers.delete(wake)
        signal.removeEventListener('abort', wake)
        resolve()
      }
      const timer = Number.isFinite(waitMs) ? setTimeout(wake, Math.max(0, waitMs)).unref() : undefined
      this.sleepers.add(wake)
      signal.addEventListener('abort', wake)
    })
  }
}
