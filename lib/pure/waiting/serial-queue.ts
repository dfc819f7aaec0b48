/** Runs jobs one after the other. A job that fails doesn't refuse the next. */
export class SerialQueue {
  private tail: Promise<unknown> = Promise.resolve()

  run<T>(job: () => T | Promise<T>): Promise<T> {
    const result = this.tail.then(job)
    // The job's own caller hears of its failure.
    this.tail = result.catch(() => {})
    return result
  }

  /** Resolves once every job that is queued now has ended, well or badly. */
  async idle(): Promise<void> {
    await this.tail
  }
}
