/** Runs the jobs of one key one after the other, beside those of other keys. An idle key takes no memory. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<unknown>>()

  run<T>(key: string, job: () => T | Promise<T>): Promise<T> {
    const result = Promise.resolve(this.tails.get(key)).then(job)
    // The job's own caller hears of its failure.
    const forget = () => this.tails.get(key) === tail && this.tails.delete(key)
    const tail: Promise<unknown> = result.then(forget, forget)
    this.tails.set(key, tail)
    return result
  }

  /** Resolves once every job that is queued now, under a key that begins so, has ended. */
  async idle(keyPrefix = ''): Promise<void> {
    await Promise.all([...this.tails].filter(([key]) => key.startsWith(keyPrefix)).map(([, tail]) => tail))
  }
}
