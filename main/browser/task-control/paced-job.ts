import { Timers } from '../../../lib/waiting/timers.ts'

const shortestPauseMs = 100
const longestPauseMs = 1000
/** An answer that streams asks all the time, and with thousands of sessions a run takes tens of milliseconds. */
const pausePerWorkMs = 10

/** Runs a job a little after it was asked for, one run at a time, and once more if it was asked for meanwhile. */
export class PacedJob {
  private readonly timers = new Timers()
  private isWanted = false
  private isBusy = false
  private pauseMs = shortestPauseMs

  constructor(private readonly job: () => Promise<void>) {}

  readonly request = (): void => {
    this.isWanted = true
    if (this.isBusy) return
    this.isBusy = true
    this.timers.after(this.pauseMs, () => void this.run())
  }

  close(): void {
    this.timers.close()
  }

  private async run(): Promise<void> {
    const startedAt = performance.now()
    this.isWanted = false
    // The next request makes up for a run that failed.
    await this.job().catch(() => {})
    const earnedMs = (performance.now() - startedAt) * pausePerWorkMs
    this.pauseMs = Math.min(Math.max(earnedMs, shortestPauseMs), longestPauseMs)
    this.isBusy = false
    if (this.isWanted) this.request()
  }
}
