import { minuteMs, secondMs } from '../../store/durations.ts'
import type { PlanRecords } from '../records/records.ts'
import type { ComputerPower } from './computer-power.ts'
import type { Dispatcher } from './dispatcher.ts'
import type { Triggers } from './triggers.ts'

/** Timers don't notice that the machine has slept or its clock was set. */
const longestWaitMs = 10 * secondMs
/** Deadlines pass, and hosts fall silent, without waking anybody. */
const waitWithOpenRunsMs = secondMs
/** After a start, or after this machine has slept, a host that says nothing isn't silent yet. */
const timeToReportMs = 30 * secondMs
/** After a long outage requests get their turn between batches. */
const batchSize = 200

/** The one timer of all plans. Whatever wakes it, it looks at the records, so nothing depends on having been awake. */
export class Scheduler {
  private readonly stopped = new AbortController()
  private readonly seenVersions = new Map<string, string>()
  private lastPassAt = 0
  private listeningSince = 0

  constructor(
    private readonly records: PlanRecords,
    private readonly triggers: Triggers,
    private readonly dispatcher: Dispatcher,
    private readonly power: ComputerPower,
  ) {}

  async run(report: (error: unknown) => void): Promise<void> {
    const { signal } = this.stopped
    while (!signal.aborted) {
      let waitMs = longestWaitMs
      try {
        waitMs = this.pass()
      } catch (error) {
        report(error)
      }
      await this.records.wakeups.next({ signal, waitMs })
    }
  }

  close(): void {
    this.stopped.abort()
  }

  /** Returns how long nothing will need doing. */
  private pass(): number {
    const { planStore, occurrenceStore, now } = this.records
    if (Math.abs(now() - this.lastPassAt) > minuteMs) this.listeningSince = now()
    this.lastPassAt = now()
    // Runs that have ended go first, or the next one would be skipped for their sake.
    this.advanceRuns()
    this.takeReports()
    this.takeTimes()
    const hasOpenRuns = this.advanceRuns()
    this.power.stopUnneeded()
    const times = [planStore.earliestDueAt(), occurrenceStore.findLongestWaiting()?.waitsUntil]
    const waits = times.flatMap(at => (at === undefined ? [] : at - now()))
    return Math.min(hasOpenRuns ? waitWithOpenRunsMs : longestWaitMs, ...waits)
  }

  private advanceRuns(): boolean {
    const { database, runStore, now } = this.records
    const hasListened = now() - this.listeningSince > timeToReportMs
    const runs = runStore.listOpen()
    for (const run of runs) database.transaction(() => this.dispatcher.advance(run, { hasListened }))
    return runs.length > 0
  }

  private takeReports(): void {
    const { database, relay, reports, planStore } = this.records
    for (const { id } of relay.hosts.list()) {
      const versions = `${reports.versionOf(id, 'plan_runs')} ${reports.versionOf(id, 'plan_events')}`
      if (this.seenVersions.get(id) === versions) continue
      database.transaction(() => {
        this.dispatcher.takeLateReports(id)
        for (const plan of planStore.watching(id)) this.triggers.takeEvents(plan)
      })
      this.seenVersions.set(id, versions)
    }
  }

  private takeTimes(): void {
    const { database, planStore, occurrenceStore, now } = this.records
    for (let taken = 0; taken < batchSize; taken++) {
      const due = planStore.findDue(now())
      const waiting = occurrenceStore.findLongestWaiting()
      if (due) database.transaction(() => this.triggers.takeDue(due))
      else if (waiting && waiting.waitsUntil < now()) database.transaction(() => this.triggers.giveUp(waiting))
      else return
    }
  }
}
