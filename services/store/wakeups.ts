/** Where held requests wait. Whoever changes something wakes them all, and each looks again for itself. */
export class Wakeups {
  private readonly sleepers = new Set<() => void>()

  wakeAll(): void {
    for (const wake of this.sleepers) wake()
  }

  /** Ends when `ready` holds or the time is over; throws when the signal fires. */
  async until(ready: () => boolean, { signal, waitMs }: { signal: AbortSignal; waitMs?: number }): Promise<void> {
    const deadline = performance.now() + (waitMs ?? Number.POSITIVE_INFINITY)
    signal.throwIfAborted()
    while (!ready() && performance.now() < deadline) {
      await this.sleep(deadline - performance.now(), signal)
      signal.throwIfAborted()
    }
  }

  private sleep(ms: number, signal: AbortSignal): Promise<void> {
    return new Promise(resolve => {
      const wake = () => {
        clearTimeout(timer)
        this.sleepers.delete(wake)
        signal.removeEventListener('abort', wake)
        resolve()
      }
      const timer = Number.isFinite(ms) ? setTimeout(wake, ms) : undefined
      this.sleepers.add(wake)
      signal.addEventListener('abort', wake)
    })
  }
}
