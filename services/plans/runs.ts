/*
 * Begins, cancels and corrects the runs of plans, with the store, the clock, the switches and the
 * noting of effects all taken from the shared records. A run starts as pending, and overdueAt
 * later decides whether it can end at once or has to be stopped first. Whoever calls open must
 * have asked findObstacle before, since open itself checks nothing but the target; openNow does
 * both.
 */
import { minuteMs } from '../store/durations.ts'
import { newHexId } from '../store/tokens.ts'
import { startsByItself } from './config/config-rules.ts'
import type { Plan } from './records/plan-store.ts'
import type { PlanRecords } from './records/records.ts'
import { isOpen, type Run, type RunResult } from './records/run-store.ts'
import { refusal } from './refusals.ts'

/**
 * Counted over all plans of an account: with 99 open runs another may begin, with 100 none.
 */
const mostOpenRuns = 100

/** What people do with runs, and how one begins. The dispatcher takes it from there. */
export class Runs {
  constructor(private readonly records: PlanRecords) {}

  /** Why the plan can't have another run now. */
  findObstacle(plan: Plan): 'PLAN_PREVIOUS_RUN_ACTIVE' | 'PLAN_QUEUE_LIMIT' | undefined {
    const { runStore } = this.records
    // The plan's own run is checked first, so that reason is given even when the account has
    // reached its limit as well.
    if (runStore.findOpen(plan.id)) return 'PLAN_PREVIOUS_RUN_ACTIVE'
    return runStore.countOpen(plan.accountId) >= mostOpenRuns ? 'PLAN_QUEUE_LIMIT' : undefined
  }

  /**
   * The wait is counted from dueAt and not from the creation: a run due at 09:00 that may wait 15
   * minutes has its deadline at 09:15, even if it is created at 09:05.
   */
  open(plan: Plan, dueAt: number): Run {
    const { execution_target: place, schedule } = plan.config
    if (!place) throw refusal('PLAN_TARGET_UNAVAILABLE')
    const run: Run = {
      id: newHexId(),
      planId: plan.id,
      accountId: plan.accountId,
      state: 'pending',
      createdAt: this.records.now(),
      deadline: dueAt + schedule.max_wait_minutes * minuteMs,
      place,
      sessionKey: sessionKeyOf(plan),
      cancelRequested: false,
      resultRevision: 0,
    }
    this.records.runStore.add(run)
    return run
  }

  openNow(plan: Plan): Run {
    const { switches, noteEffect, now } = this.records
    if (switches.isSet('plan-dispatch-off')) throw refusal('PLAN_DISPATCH_DISABLED')
    if (!startsByItself(plan.config)) throw refusal('PLAN_ACTION_UNAVAILABLE')
    const obstacle = this.findObstacle(plan)
    // A person who asks for a run gets a different code for a run that is still open; the limit
    // keeps its own.
    if (obstacle) throw refusal(obstacle === 'PLAN_QUEUE_LIMIT' ? obstacle : 'PLAN_RUN_ACTIVE')
    noteEffect({ name: 'plan-run.requested', accountId: plan.accountId })
    // The request counts as the due time, so the whole waiting time is still ahead.
    return this.open(plan, now())
  }

  /** A run that has ended meanwhile stays as it is. */
  cancel(run: Run): Run {
    if (!isOpen(run)) return run
    this.records.noteEffect({ name: 'plan-run.cancelled', accountId: run.accountId })
    // Without overdueAt the run is over at once. With it, the run stays in "cancelling", since its
    // computer may have begun.
    const outcome =
      run.overdueAt === undefined
        ? { state: 'cancelled', reason: 'PLAN_CANCELLED' }
        : { state: 'cancelling', reason: 'PLAN_STOP_REQUESTED' }
    return this.records.runStore.change(run, { ...outcome, cancelRequested: true })
  }

  /** For a plan that stops being active. What its computer may have begun goes on. */
  dropUnsent(plan: Plan): void {
    const { runStore } = this.records
    const run = runStore.findOpen(plan.id)
    if (run && run.overdueAt === undefined) runStore.change(run, { state: 'cancelled', reason: 'PLAN_PAUSED' })
  }

  correct(run: Run, expectedRevision: number, result: RunResult): Run {
    if (isOpen(run)) throw refusal('PLAN_RUN_ACTIVE')
    // A fresh run has revision 0. Of two corrections that both expect 0, the first raises it to 1
    // and the second is refused instead of replacing it.
    if (run.resultRevision !== expectedRevision) throw refusal('PLAN_RESULT_CONFLICT')
    this.records.noteEffect({ name: 'plan-result.corrected', accountId: run.accountId })
    // The state follows the corrected status, and the old reason is cleared because it explained
    // the earlier outcome.
    const changes = { state: result.status, reason: undefined, result, resultRevision: run.resultRevision + 1 }
    return this.records.runStore.change(run, { ...changes, isCorrected: true })
  }
}

/**
 * Runs of one window get the same key, such as "2 2030-01-07 08:00" for binding revision 2. A new
 * binding or another start gives a new key, and plans without a window have none.
 */
function sessionKeyOf({ config: { schedule }, bindingRevision }: Plan): string | undefined {
  return schedule.mode === 'window' ? `${bindingRevision} ${schedule.start_date} ${schedule.local_time}` : undefined
}
