/** Of the runs of one job only the latest counts: starting one aborts the one before and drops its outcome. */
export class LatestRun {
  private current?: AbortController

  /** No run outlasts `lifetime`, and none begins after it. */
  constructor(private readonly lifetime?: AbortSignal) {}

  /**
   * `apply` gets the result in the same step in which the run is found to be the latest, so nothing can overtake it
   * in between. Returns what `apply` returns, or `undefined` for a dropped run, whose failure is dropped as well.
   */
  async run<Result, Applied>(
    work: (signal: AbortSignal) => Promise<Result>,
    apply: (result: Result) => Applied | Promise<Applied>,
  ): Promise<Applied | undefined> {
    this.abort()
    this.current = new AbortController()
    const signal = this.lifetime ? AbortSignal.any([this.lifetime, this.current.signal]) : this.current.signal
    let result: Result
    try {
      signal.throwIfAborted()
      result = await work(signal)
    } catch (error) {
      if (signal.aborted) return undefined
      throw error
    }
    return signal.aborted ? undefined : apply(result)
  }

  /** For when the result has come another way, such as by a push, or isn't wanted any more. */
  abort(): void {
    this.current?.abort()
  }
}
