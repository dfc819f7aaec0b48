import type { BusinessChangesEvent } from '../../../common/account/index.ts'
import { type ConversationFilter, collaborationChangeMatches } from '../../../common/collaboration/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { endAll, onWindowEvent, retryCountRegistry } from '../../base/index.ts'
import { collaborationRetryDelay, pollDelay } from './poll-timing.ts'
import { canSync, onPresenceChange } from './window-presence.ts'

const wakeDelayMs = 50
const changeDelayMs = 40

/** It shows its own failure, and throws it so that the poller backs off. */
type PollTask = (signal: AbortSignal) => Promise<unknown>

interface PollerOptions {
  /** The changes that make it run at once; without one, all. */
  scope?: ConversationFilter
  /** Asked before each run that neither a change nor `refresh` has called for. */
  shouldPoll?: () => boolean
  onChanges?: (event: BusinessChangesEvent) => void
  /** For a failure that no run makes good, such as that of an older page. The user asks for another try. */
  onRetry?: () => unknown
  initialDelayMs?: number
}

/** Calling it stops the poller. */
export type Poller = Unsubscribe & { refresh(): void }

/** Runs a task now and then, one run at a time, while the window is on screen and online. */
export function startCollaborationPoller(task: PollTask, intervalMs: number, options: PollerOptions = {}): Poller {
  const poller = new CollaborationPoller(task, intervalMs, options)
  return Object.assign(poller.start(), { refresh: () => poller.force(0) })
}

class CollaborationPoller {
  private timer: ReturnType<typeof setTimeout> | undefined
  private running: AbortController | undefined
  private failures = 0
  private backOffPause: Cooldown | undefined
  private isForced = false
  private runsAgain = false
  private stopped = false

  constructor(
    private readonly task: PollTask,
    private readonly intervalMs: number,
    private readonly options: PollerOptions,
  ) {}

  start(): Unsubscribe {
    const wake = () => this.wake()
    this.schedule(this.options.initialDelayMs ?? 0)
    return endAll(
      () => this.stop(),
      onPresenceChange(wake),
      onWindowEvent('vrd:collaboration-retry', () => {
        wake()
        this.options.onRetry?.()
      }),
      window.desktop.onConnectionResume(wake),
      onWindowEvent('vrd:business-changes', event => this.hear(event)),
    )
  }

  force(delayMs: number): void {
    this.isForced = true
    if (this.running) this.runsAgain = true
    else this.schedule(delayMs)
  }

  private stop(): void {
    this.stopped = true
    clearTimeout(this.timer)
    this.running?.abort()
  }

  private hear(event: BusinessChangesEvent): void {
    if (!collaborationChangeMatches(event, this.options.scope)) return
    this.options.onChanges?.(event)
    this.force(changeDelayMs)
  }

  private wake(): void {
    clearTimeout(this.timer)
    if (!canSync()) {
      this.runsAgain = false
      this.running?.abort()
    } else if (!this.running) this.schedule(wakeDelayMs)
    else if (this.running.signal.aborted) this.runsAgain = true
  }

  private schedule(delayMs: number): void {
    clearTimeout(this.timer)
    if (this.stopped || !canSync()) return
    this.timer = setTimeout(() => void this.run(), Math.max(delayMs, this.backOffPause?.remainingMs ?? 0))
  }

  private async run(): Promise<void> {
    if (!canSync()) return
    if (!this.isForced && this.options.shouldPoll?.() === false) return this.schedule(this.intervalMs)
    const wasForced = this.isForced
    this.isForced = false
    this.running = new AbortController()
    const nextDelayMs = await this.attempt(this.running.signal)
    this.running = undefined
    // What called for it is still to be fetched, and won't call again.
    this.isForced ||= wasForced && this.failures > 0
    this.schedule(this.runsAgain && this.failures === 0 ? 0 : nextDelayMs)
    this.runsAgain = false
  }

  /** Returns the time until the next run. */
  private async attempt(signal: AbortSignal): Promise<number> {
    retryCountRegistry.set(signal, this.failures)
    try {
      await this.task(signal)
      this.failures = 0
      this.backOffPause = undefined
    } catch (error) {
      if (!signal.aborted) return this.backOff(error)
    }
    return pollDelay(this.intervalMs)
  }

  private backOff(error: unknown): number {
    this.failures++
    const delayMs = collaborationRetryDelay(this.failures, error)
    this.backOffPause = new Cooldown(systemClock, delayMs)
    return delayMs
  }
}
