/** Lets callers that overlap share one run of a job. Whoever comes after its end starts a new one. */
export class SingleFlight<T> {
  private pending: Promise<T> | undefined

  run(job: () => Promise<T>): Promise<T> {
    this.pending ??= job().finally(() => {
      this.pending = undefined
    })
    return this.pending
  }
}

/** The same, for one job a key. */
export class KeyedSingleFlight<T> {
  private readonly pending = new Map<string, Promise<T>>()

  run(key: string, job: () => Promise<T>): Promise<T> {
    const running = this.pending.get(key) ?? job().finally(() => this.pending.delete(key))
    this.pending.set(key, running)
    return running
  }

  find(key: string): Promise<T> | undefined {
    return this.pending.get(key)
  }

  /** Waits for the jobs that run now, however they end. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.pending.values())
  }
}
