/*
 * Asks the feed about avatar versions in two ways that take turns. Subscriptions drive a long
 * poll, which schedule starts by timer and which plans its own successor; confirm collects the
 * paths that reads need and calls the poll off for a short question about them. Both go through
 * synchronise, which gives the answer to the versions and reports changes. A pause, set when the
 * feed is missing or unavailable, holds back both.
 */
import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { AvatarVersions } from './avatar-versions.ts'
import { backOffMs, batchSize, nextTurn } from './watch-timing.ts'

const mostSubscriptions = 512

const delaysMs = {
  betweenPolls: 1000,
  afterSubscribing: 100,
  whileOccupied: 250,
  gatheringReads: 20,
  withoutFeed: 300_000,
  feedUnavailable: 5000,
}

export interface AvatarFeed {
  /** Returns `null` when the service has no such feed. */
  watchAvatarChanges(
    items: { path: string; known_revision: string }[],
    waitSeconds: number,
    signal: AbortSignal,
  ): Promise<unknown>
}

interface AvatarWatchDependencies {
  feed: AvatarFeed
  versions: AvatarVersions
  /** Settles once the kept versions have been read. */
  ready: Promise<unknown>
  clock: Clock
  fence: Fence
  /** Ends the watch for good. */
  signal: AbortSignal
  onChange(paths: string[]): void
}

/** Keeps versions confirmed: a long poll for the avatars on screen, and a short question for a read that can't wait. */
export class AvatarWatch {
  private readonly subscriptions = new Map<string, string>()
  /**
   * Paths that reads wait for; emptied when a refresh ends, also after a failure.
   */
  private readonly needed = new Set<string>()
  private readonly timers = new Timers()
  private cancelTimer = () => {}
  private poll: { abort: AbortController; ended: Promise<void> } | undefined
  private refresh: Promise<void> | undefined
  private feedPause: Cooldown | undefined
  private failures = 0
  private offset = 0

  constructor(private readonly dependencies: AvatarWatchDependencies) {}

  /** While this holds there are no versions, and pictures are fetched as they are. */
  get isWithoutFeed(): boolean {
    return this.feedPause?.isRunning === true
  }

  subscribe(key: string, path: string): void {
    if (this.subscriptions.size >= mostSubscriptions && !this.subscriptions.has(key)) {
      throw new DesktopError('BUSY', '头像订阅过多。')
    }
    this.changeSubscriptions(() => this.subscriptions.set(key, path))
  }

  unsubscribe(isMeant: (key: string) => boolean): void {
    this.changeSubscriptions(() => {
      for (const key of [...this.subscriptions.keys()].filter(isMeant)) this.subscriptions.delete(key)
    })
  }

  /** Calls the waiting poll off and begins another. */
  wake(delayMs = 0): void {
    this.poll?.abort.abort()
    this.schedule(delayMs)
  }

  async confirm(path: string): Promise<void> {
    if (this.dependencies.versions.isFresh(path) || this.isWithoutFeed) return
    this.needed.add(path)
    // Reads that come while a refresh runs add their path and wait for the same promise.
    this.refresh ??= this.confirmNeeded()
    await this.refresh
  }

  /** To be called once the signal has fired. */
  async close(): Promise<void> {
    this.cancelTimer()
    this.poll?.abort.abort()
    // A refresh may be in its short timed wait, so the timers have to stay open until it has
    // ended.
    await Promise.allSettled([this.poll?.ended, this.refresh])
    this.timers.close()
  }

  private watchedPaths(): string[] {
    return [...new Set(this.subscriptions.values())]
  }

  private changeSubscriptions(change: () => void): void {
    const watched = () => this.watchedPaths().sort().join()
    const before = watched()
    change()
    if (watched() !== before) this.wake(delaysMs.afterSubscribing)
  }

  private schedule(delayMs: number): void {
    this.cancelTimer()
    if (!this.dependencies.fence.holds || this.subscriptions.size === 0) return
    const untilFeedMs = this.feedPause?.remainingMs ?? 0
    // With 200 s of a pause left, a delay of 100 ms becomes 200 s.
    this.cancelTimer = this.timers.after(Math.max(delayMs, untilFeedMs), () => this.beginPoll())
  }

  private beginPoll(): void {
    // A poll that was called off counts until it has ended, so a wake can land here; without the
    // new try, polling would stop.
    if (this.poll || this.refresh || this.isWithoutFeed) {
      this.schedule(delaysMs.whileOccupied)
      return
    }
    const abort = new AbortController()
    this.poll = { abort, ended: this.runPoll(abort.signal) }
  }

  private async runPoll(signal: AbortSignal): Promise<void> {
    const { batch, waitSeconds, nextOffset } = nextTurn(this.watchedPaths(), this.offset)
    // Moved on before the question is sent, so a batch that fails doesn't keep its place and hold
    // up the rest.
    this.offset = nextOffset
    let delayMs = delaysMs.betweenPolls
    try {
      await this.synchronise(batch, waitSeconds, signal)
      this.failures = 0
    } catch {
      // The first failure passes 0, for about 2 s. An abort is no failure and leaves the count
      // alone.
      if (!signal.aborted) delayMs = backOffMs(this.failures++, Math.random())
    }
    this.poll = undefined
    // Whoever called the poll off has said when the next one begins.
    if (!signal.aborted) this.schedule(delayMs)
  }

  private async confirmNeeded(): Promise<void> {
    try {
      this.poll?.abort.abort()
      // Waiting for its end keeps two questions from being open at once.
      await this.poll?.ended
      await new Promise<void>(resolve => this.timers.after(delaysMs.gatheringReads, resolve))
      while (this.needed.size > 0 && !this.isWithoutFeed) {
        // A copy, so that paths added while the question is out stay in needed and get a further
        // round.
        const batch = [...this.needed].slice(0, batchSize)
        await this.synchronise(batch, 0, this.dependencies.signal)
        for (const path of batch) this.needed.delete(path)
      }
    } catch (error) {
      // An unavailable feed lets the reads go on, as they then download without a version. Other
      // errors reach every read that waits on this refresh.
      if (!hasCode(error, 'AVATAR_SYNC_UNAVAILABLE')) throw error
      this.feedPause = new Cooldown(this.dependencies.clock, delaysMs.feedUnavailable)
    } finally {
      this.needed.clear()
      this.refresh = undefined
      // A poll aborted above didn't plan another, so polling is taken up again here.
      this.schedule(delaysMs.betweenPolls)
    }
  }

  private async synchronise(paths: string[], waitSeconds: number, signal: AbortSignal): Promise<void> {
    const { feed, versions, fence, ready, clock, onChange } = this.dependencies
    // known_revision comes from the kept versions, which must be loaded first.
    await fence.after(ready)
    const items = paths.map(path => ({ path, known_revision: versions.find(path)?.revision ?? '' }))
    const answer = await fence.after(feed.watchAvatarChanges(items, waitSeconds, signal))
    // An answer from before the user changed their picture would vouch for the old one.
    signal.throwIfAborted()
    if (answer === null) {
      this.feedPause = new Cooldown(clock, delaysMs.withoutFeed)
      return
    }
    const changed = versions.accept(answer, paths, this.watchedPaths())
    if (changed.length > 0) onChange(changed)
  }
}
