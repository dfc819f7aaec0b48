/*
 * Decides when a plan gets an occurrence and what becomes of it. Due times come in through
 * takeDue, finished turns through takeEvents and a user's word through confirm; the last two meet
 * a waiting occurrence or, for a plan triggered by events alone, add a new one. All of them end in
 * start, which settles the occurrence as expired, skipped or tied to a new run. An occurrence that
 * waits in vain is closed by giveUp.
 */
import { posix } from 'node:path'
import { minuteMs, secondMs } from '../../store/durations.ts'
import { newHexId } from '../../store/tokens.ts'
import { startsByItself } from '../config/config-rules.ts'
import { firstDueFrom } from '../config/schedule.ts'
import type { Reported } from '../hosts/host-reports.ts'
import type { Occurrence, Outcome } from '../records/occurrence-store.ts'
import { type Plan, watchedHostOf } from '../records/plan-store.ts'
import type { PlanRecords } from '../records/records.ts'
import { refusal } from '../refusals.ts'
import type { Runs } from '../runs.ts'

/** Turns times, turns and confirmations into occurrences, and occurrences into runs. Called inside a transaction. */
export class Triggers {
  constructor(
    private readonly records: PlanRecords,
    private readonly runs: Runs,
  ) {}

  takeDue(due: Plan): void {
    const { planStore, occurrenceStore } = this.records
    const { config, nextDueAt: at = 0 } = due
    // Counted from the time taken and not from now, so a daily plan that missed three days is
    // taken once for each of them. The added millisecond keeps the same time from being found
    // again.
    const plan = { ...due, nextDueAt: firstDueFrom(config.schedule, at + 1) }
    // Saved before the occurrence is added, so the plan moves on even when this time gets none.
    planStore.save(plan)
    const occurrence = occurrenceStore.add(plan, `time ${at}`, at)
    if (!occurrence) return
    // With a wait of 30 minutes, a time of 09:00 that is taken at 09:31 goes straight to start,
    // which expires it. Taken at 09:10, it waits for its condition until 09:30.
    const waitsUntil = at + waitMsOf(plan)
    if (config.type === 'human') occurrenceStore.settle(plan, occurrence, { state: 'pending' })
    else if (config.schedule.trigger === 'time' || this.records.now() > waitsUntil) this.start(plan, occurrence, at)
    else {
      occurrenceStore.settle(plan, occurrence, { state: 'pending', waitsUntil })
      // The time may be taken late, after the turn was reported.
      this.takeEvents(plan)
    }
  }

  takeEvents(plan: Plan): void {
    const { reports, occurrenceStore, now } = this.records
    const hostId = watchedHostOf(plan)
    if (!hostId) return
    // A turn of the plan's own run must not trigger the plan, or it could set itself off over and
    // over.
    const ownTurns = new Set(reports.list(hostId, 'plan_runs').map(run => run.plan_id === plan.id && run.turn_id))
    const events = reports
      .list(hostId, 'plan_events')
      .filter(it => meetsCondition(plan, it) && !ownTurns.has(it.turn_id))
    // Oldest first, so the earliest suitable turn meets the waiting occurrence. The filter above
    // has made a new array, so sorting leaves the shared list of the reports as it was.
    for (const event of events.sort((a, b) => a.finished_at - b.finished_at)) {
      const at = event.finished_at * secondMs
      // Looked up for each turn, because the turn before may have used up what was waiting.
      const waiting = this.findWaiting(plan, at)
      const isWanted = waiting || plan.config.schedule.trigger === 'event'
      // A turn that nothing waits for isn't passed to takeEvent, so takeDue can still use it when
      // its time is taken late. The minimum keeps a host whose clock is ahead from setting a due
      // time in the future.
      if (isWanted && occurrenceStore.takeEvent(plan, event.id)) this.meet(plan, waiting, Math.min(at, now()))
    }
  }

  confirm(plan: Plan): void {
    const { trigger, condition } = plan.config.schedule
    if (!startsByItself(plan.config) || trigger === 'time' || condition?.predicate !== 'confirmed') {
      throw refusal('PLAN_ACTION_UNAVAILABLE')
    }
    const now = this.records.now()
    // With `both`, a confirmation counts only while an occurrence waits. With events alone it
    // needs none, and meet adds one.
    const waiting = this.findWaiting(plan, now)
    if (trigger === 'both' && !waiting) throw refusal('PLAN_NOT_DUE')
    this.records.noteEffect({ name: 'plan-condition.confirmed', accountId: plan.accountId })
    this.meet(plan, waiting, now)
  }

  giveUp(waiting: Occurrence): void {
    const { planStore, occurrenceStore } = this.records
    occurrenceStore.settle(planStore.read(waiting.planId), waiting, {
      state: 'expired',
      reason: 'PLAN_CONDITION_NOT_MET',
    })
  }

  private findWaiting(plan: Plan, at: number): Occurrence | undefined {
    // Both ends count: for 09:00 with a wait of 30 minutes, a turn at 09:00 or 09:30 fits and one
    // at 08:59 doesn't.
    return this.records.occurrenceStore.waitingOf(plan).find(it => it.scheduledAt <= at && at <= it.waitsUntil)
  }

  private meet(plan: Plan, waiting: Occurrence | undefined, at: number): void {
    // The random key gives each event or confirmation an occurrence of its own. Repeated events
    // have to be stopped before this, by takeEvent.
    const occurrence = waiting ?? this.records.occurrenceStore.add(plan, `condition ${newHexId()}`, at)
    // The wait is measured from the moment the condition was met: due at 09:00 and met at 09:20, a
    // run may still open until 09:50 if the limit is 30 minutes.
    if (occurrence) this.start(plan, occurrence, at)
  }

  private start(plan: Plan, occurrence: Occurrence, dueAt: number): void {
    this.records.occurrenceStore.settle(plan, occurrence, this.outcomeOf(plan, dueAt))
  }

  /**
   * Opening the run is a side effect of working out the outcome, so this may be called only once
   * for an occurrence. Lateness is checked first, and a late trigger is expired even if an
   * obstacle exists too.
   */
  private outcomeOf(plan: Plan, dueAt: number): Outcome {
    if (this.records.now() > dueAt + waitMsOf(plan)) return { state: 'expired', reason: 'PLAN_TRIGGER_EXPIRED' }
    const obstacle = this.runs.findObstacle(plan)
    return obstacle ? { state: 'skipped', reason: obstacle } : { runId: this.runs.open(plan, dueAt).id }
  }
}

const waitMsOf = ({ config }: Plan) => config.schedule.max_wait_minutes * minuteMs

function meetsCondition({ config, armedAt }: Plan, event: Reported<'plan_events'>): boolean {
  const { condition } = config.schedule
  // A session that has changed its id still matches a condition that names an earlier one.
  const sessionIds = [event.session_id, ...event.former_session_ids]
  if (event.status !== 'completed' || !condition?.session_id || !sessionIds.includes(condition.session_id)) return false
  // The end is given in whole seconds. Within the second of the activation, the time at which it was noted decides.
  if ((event.finished_at + 1) * secondMs <= armedAt || event.updated_at * secondMs < armedAt) return false
  // Brings the path to one form before the exact comparison: `.\out\a.csv` becomes `out/a.csv`.
  const path = posix.normalize((condition.path ?? '').trim().replaceAll('\\', '/'))
  return condition.predicate === 'turn' || event.artifacts.includes(path)
}
