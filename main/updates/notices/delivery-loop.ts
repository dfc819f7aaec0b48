/*
 * Runs one loop that sets its own timer: a run refreshes if the last refresh is too old, waits in
 * a long poll for a new revision, refreshes again when there is one, and schedules the next run.
 * `wake` either aborts the poll under way or brings the waiting timer forward, so runs don't
 * overlap. A change of account starts over with a new fence and revision.
 */
import type { Fence } from '../../../common/fence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Timers } from '../../../lib/waiting/timers.ts'

export interface DeliveryHooks {
  clock: Clock
  /** Holds while the account is the same. */
  fence(): Fence
  isSignedIn(): boolean
  refresh(): Promise<unknown>
  untilRefreshed(): Promise<void>
  /** Null when the service offers no long poll. */
  watch(since: string, signal: AbortSignal): Promise<{ revision: string } | null>
}

const nextPollMs = 100
const fallbackMs = 30_000
const refreshMs = 60_000
const retryMs = 2500

/** Learns of changes by a long poll, and refreshes now and then besides. */
export class NoticeDeliveryLoop {
  private readonly timers = new Timers()
  private isRunning = false
  private cancelTimer: (() => void) | undefined
  private poll: AbortController | undefined
  private account: Fence | undefined
  private revision = ''
  /**
   * Undefined makes the next run refresh before it polls.
   */
  private refreshedAt: number | undefined
  private failures = 0

  constructor(private readonly hooks: DeliveryHooks) {}

  start(): void {
    if (this.isRunning) return
    this.isRunning = true
    this.wake()
  }

  /** Refreshes at once, also in the middle of a long poll. */
  wake(): void {
    if (!this.isRunning) return
    this.refreshedAt = undefined
    // The aborted run schedules its successor without delay. Scheduling here as well would start a
    // second run beside it.
    if (this.poll) this.poll.abort()
    else this.schedule(0)
  }

  close(): void {
    this.isRunning = false
    this.timers.close()
    this.poll?.abort()
  }

  private schedule(delayMs: number): void {
    this.cancelTimer?.()
    this.cancelTimer = this.timers.after(delayMs, () => this.run())
  }

  private async run(): Promise<void> {
    if (!this.account?.holds) {
      this.account = this.hooks.fence()
      this.revision = ''
      this.refreshedAt = undefined
    }
    const { account } = this
    this.poll = new AbortController()
    const { signal } = this.poll
    const isOvertaken = () => signal.aborted || !account.holds
    // A failure caused by the abort or a change of account isn't the service's, so it doesn't
    // lengthen the back-off.
    const delayMs = await this.pollOnce(signal, isOvertaken).catch(() => (isOvertaken() ? 0 : this.backOff()))
    this.poll = undefined
    // A refresh that was under way when `wake` cleared this has set it again since.
    if (isOvertaken()) this.refreshedAt = undefined
    this.schedule(isOvertaken() ? 0 : delayMs)
  }

  /** Returns the time until the next poll. */
  private async pollOnce(signal: AbortSignal, isOvertaken: () => boolean): Promise<number> {
    const { clock, isSignedIn, watch } = this.hooks
    // The absolute difference also catches a clock that was set back.
    if (this.refreshedAt === undefined || Math.abs(clock.now() - this.refreshedAt) >= refreshMs) await this.refresh()
    if (isOvertaken() || !isSignedIn()) return fallbackMs
    const changes = await watch(this.revision, signal)
    if (isOvertaken() || !changes) {
      // Without a long poll the timer is all there is, so the next run, 30 s later, has to
      // refresh.
      this.refreshedAt = undefined
      return fallbackMs
    }
    if (changes.revision !== this.revision) {
      // A refresh that is under way may have read the list before this change.
      await this.hooks.untilRefreshed()
      await this.refresh()
    }
    // Set after the refresh has succeeded: if that throws, the next poll still asks from the old
    // revision and learns of the change again.
    this.revision = changes.revision
    this.failures = 0
    return nextPollMs
  }

  private async refresh(): Promise<void> {
    await this.hooks.refresh()
    this.refreshedAt = this.hooks.clock.now()
  }

  private backOff(): number {
    this.refreshedAt = undefined
    // The delays are 2.5, 5, 10 and 20 s, then 30 s, since 2.5 × 16 = 40 is capped. Up to a fifth
    // is added at random, which keeps many clients from returning at the same moment.
    const delayMs = Math.min(fallbackMs, retryMs * 2 ** Math.min(this.failures++, 4))
    return delayMs + Math.floor(Math.random() * delayMs * 0.2)
  }
}
