/*
 * Polls the service for the watched local projects and writes what it learns about their jobs into
 * the agent's settings. The first watch plans a pass, and each pass plans the next when it is
 * done. A pass runs in the queue shared with the tools, so the two don't overwrite each other's
 * settings. A project that fails is skipped until its back-off has run out, while the others go
 * on.
 */
import { isTerminalJobState } from '../../../../common/components/index.ts'
import type { Fence } from '../../../../common/fence.ts'
import type { SerialQueue } from '../../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import type { SandboxJobClient } from '../job-client.ts'
import { findByMarker } from '../ledger.ts'
import { type AgentSettingsStore, trackJob } from './settings.ts'

const mostWatched = 20
const intervalMs = 15_000
/**
 * Passes start 15 to 20 seconds after the one before has ended.
 */
const jitterMs = 5000
const longestBackOffMs = 300_000

interface TrackerDependencies {
  jobs: SandboxJobClient
  store: AgentSettingsStore
  /** The tools' own, since they write the same settings. */
  queue: SerialQueue
  /** Holds until the account changes or the tracker is stopped. */
  fence(): Fence
}

/** Follows the jobs that the agent submitted, and finds those whose answer was lost. Once stopped, it stays so. */
export class JobTracker {
  private readonly timers = new Timers()
  private readonly watched = new Set<string>()
  /**
   * Holds only projects whose latest try failed; next is a time on the performance.now() clock.
   */
  private readonly failures = new Map<string, { attempt: number; next: number }>()

  constructor(private readonly dependencies: TrackerDependencies) {}

  watch(localProjectId: string): void {
    // Must come before the add, since an empty set is the sign that no pass is planned yet.
    if (this.watched.size === 0) this.planPass()
    // Once 20 are watched, further projects are ignored without an error.
    if (this.watched.size < mostWatched) this.watched.add(localProjectId)
  }

  isFailing(localProjectId: string): boolean {
    return this.failures.has(localProjectId)
  }

  stop(): void {
    this.timers.close()
    this.watched.clear()
  }

  private planPass(): void {
    this.timers.after(intervalMs + Math.random() * jitterMs, async () => {
      await this.dependencies.queue.run(() => this.pass())
      // Planned only after the pass has finished, so a slow one can't overlap the next.
      this.planPass()
    })
  }

  private async pass(): Promise<void> {
    for (const localProjectId of this.watched) {
      const { attempt = 0, next = 0 } = this.failures.get(localProjectId) ?? {}
      if (performance.now() < next) continue
      try {
        await this.follow(localProjectId)
        this.failures.delete(localProjectId)
      } catch {
        // Doubles from 30 seconds: attempt 0 gives 15 × 2 = 30, attempt 3 gives 240, and attempt 4
        // would give 480 but is cut to 300.
        const backOffMs = Math.min(longestBackOffMs, intervalMs * 2 ** (attempt + 1))
        this.failures.set(localProjectId, { attempt: attempt + 1, next: performance.now() + backOffMs })
      }
    }
  }

  private async follow(localProjectId: string): Promise<void> {
    const { jobs, store } = this.dependencies
    const fence = this.dependencies.fence()
    const settings = await fence.after(store.read(localProjectId))
    const calls = Object.values(settings.calls)
    const ended = new Set(
      Object.values(settings.jobs).flatMap(job => (isTerminalJobState(job.status) ? [job.marker] : [])),
    )
    // A call with no recorded job counts as not ended, which is how a job whose answer was lost is
    // still looked for. The set asks about each remote project once.
    const projectIds = new Set(calls.flatMap(call => (ended.has(call.marker) ? [] : [call.projectId])))
    for (const projectId of projectIds) {
      const listing = await fence.after(jobs.query({ kind: 'jobs', projectId }))
      for (const call of calls) {
        // The marker links a listed job to the call that submitted it, even if its id never
        // arrived here.
        const job = findByMarker(listing.jobs, call.marker)
        if (job) trackJob(settings, call, job)
      }
    }
    // Reached only if every listing succeeded; an error before this leaves the stored settings as
    // they were.
    if (projectIds.size > 0) await store.write(localProjectId, settings)
  }
}
