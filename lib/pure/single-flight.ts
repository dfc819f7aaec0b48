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
