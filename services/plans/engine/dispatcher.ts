/*
 * Takes runs from waiting to sent, and from sent to their end. `overdueAt` tells the two halves
 * apart: without it `advance` tries to send, and a successful try enqueues an operation and sets
 * it; from then on the run is followed through its operation and the computer's reports. Both
 * halves return the changes to the run, which `change` stores. Reports for runs that were already
 * given up come in by a separate way, `takeLateReports`.
 */
import { minuteMs } from '../../store/durations.ts'
import { findSession, hasProject } from '../config/config-rules.ts'
import type { Reported } from '../hosts/host-reports.ts'
import { isBusy, type Target } from '../hosts/targets.ts'
import type { Plans } from '../plans.ts'
import type { Plan } from '../records/plan-store.ts'
import type { PlanRecords } from '../records/records.ts'
import type { Run } from '../records/run-store.ts'
import type { ComputerPower } from './computer-power.ts'
import { runOperation, runOperationId } from './run-operation.ts'
import { endOf, hasEnded, progressOf } from './run-progress.ts'

/**
 * Leaves `overdueAt` unset, so the next `advance` tries again.
 */
const waiting = (reason: string) => ({ state: 'waiting_target', reason })
const failed = (reason: string) => ({ state: 'failed', reason })

/** Brings each run to its computer, once, and follows it there. Called inside a transaction. */
export class Dispatcher {
  constructor(
    private readonly records: PlanRecords,
    private readonly plans: Plans,
    private readonly power: ComputerPower,
  ) {}

  advance(run: Run, { hasListened }: { hasListened: boolean }): void {
    this.change(run, run.overdueAt === undefined ? this.trySending(run) : this.follow(run, hasListened))
  }

  /** A computer that slept through both time limits may still tell how a run ended. */
  takeLateReports(hostId: string): void {
    const { reports, runStore } = this.records
    for (const report of reports.list(hostId, 'plan_runs').filter(hasEnded)) {
      const run = runStore.find(report.id)
      // The computer must be the one the run was sent to; a report with the same id from another
      // one changes nothing.
      if (run?.isGivenUp && run.place.target_id === hostId) this.change(run, endOf(run, report))
    }
  }

  private change(run: Run, changes: Partial<Run>): void {
    const changed = this.records.runStore.change(run, changes)
    if (changed.state === 'success') this.plans.noteOutcome(changed)
  }

  private trySending(run: Run): Partial<Run> {
    const { planStore, targets, switches, now } = this.records
    // Stands before the switches, so a run also expires while dispatching is turned off.
    if (now() > run.deadline) return { state: 'expired', reason: 'PLAN_TRIGGER_EXPIRED' }
    if (switches.isSet('plan-dispatch-off') || switches.isSet('plans-off')) return waiting('PLAN_DISPATCH_DISABLED')
    const target = targets.find(run.accountId, run.place)
    if (!target) return failed('PLAN_TARGET_UNAVAILABLE')
    const plan = planStore.read(run.planId)
    // `hasStartedComputer` is stored with the run and keeps `startFor` from starting the computer
    // a second time.
    if (this.power.startFor(plan, run, target))
      return { ...waiting('PLAN_COMPUTER_STARTING'), hasStartedComputer: true }
    if (target.state === 'starting') return waiting('PLAN_COMPUTER_STARTING')
    if (target.state !== 'ready') return waiting('PLAN_COMPUTER_OFFLINE')
    if (!target.plans_v1) return waiting('PLAN_EXECUTOR_UPGRADE_REQUIRED')
    // The project is looked at only when the computer is ready. Until then the run waits, even if
    // its project is gone.
    if (!hasProject(target, run.place.project_id)) return failed('PLAN_PROJECT_UNAVAILABLE')
    const session = this.findOwnSession(plan, run, target)
    // Under the other modes a missing session is no failure: the operation then goes out without a
    // session id.
    if (!session && plan.config.session_policy.mode === 'existing') return failed('PLAN_SESSION_UNAVAILABLE')
    // Checked last before sending, as a session can become free again and is worth waiting for.
    if (session && this.isTaken(session)) return waiting('PLAN_SESSION_BUSY')

    this.records.relay.operations.enqueue(target.id, runOperation(plan, run, session?.id))
    // The time to run is counted from the deadline, not from now: a deadline of 09:15 and 60
    // minutes give 10:15, however early the run was sent.
    const overdueAt = run.deadline + plan.config.max_run_minutes * minuteMs
    return { state: 'dispatching', reason: undefined, sessionId: session?.id, overdueAt }
  }

  private findOwnSession(plan: Plan, run: Run, target: Target): Reported<'sessions'> | undefined {
    const { mode, session_id } = plan.config.session_policy
    const id = mode === 'existing' ? session_id : this.records.runStore.findSharedSession(run)
    return findSession(target, run.place.project_id, id)
  }

  private isTaken(session: Reported<'sessions'>): boolean {
    // The computer may not have reported the session as busy yet, so open runs that were given
    // this session count as well.
    return isBusy(session) || this.records.runStore.listOpen().some(run => run.sessionId === session.id)
  }

  private follow(run: Run, hasListened: boolean): Partial<Run> {
    const { relay, reports, now } = this.records
    const hostId = run.place.target_id
    // Must come before the operation is read below, so that `progressOf` sees the status this
    // leaves. It is repeated on each pass while the run stays late or cancelled, and the checks on
    // status in `callOff` make that harmless.
    if (run.cancelRequested || now() > run.deadline) this.callOff(run)
    const host = relay.hosts.find(hostId)
    const operation = relay.operations.find(hostId, runOperationId(run))
    if (!host || !operation) return failed('PLAN_TARGET_UNAVAILABLE')
    const report = reports.list(hostId, 'plan_runs').find(({ id }) => id === run.id)
    // A late run isn't stopped, just one that was cancelled. Without a report there is no turn to
    // name yet.
    if (run.cancelRequested && report) this.stop(run, report)
    return progressOf(run, {
      now: now(),
      operation,
      report,
      hasListened,
      version: reports.versionOf(hostId, 'plan_runs'),
      claimedAt: host.claimedAt,
      isOnline: relay.hosts.isOnline(host),
    })
  }

  /** What no claim has carried is taken back. What may have arrived is only asked about from now on. */
  private callOff(run: Run): void {
    const { operations } = this.records.relay
    const hostId = run.place.target_id
    const id = runOperationId(run)
    const { status, operation } = operations.find(hostId, id) ?? {}
    if (status === 'pending') operations.withdraw(hostId, 'PLAN_CANCELLED_BEFORE_DISPATCH', id)
    // The flag shows that the computer is already being asked, so a later pass doesn't ask again.
    if (status === 'dispatched' && !operation?.plan_reconcile_only) operations.askOnlyForReceipt(hostId, id)
  }

  private stop(run: Run, report: Reported<'plan_runs'>): void {
    const { operations } = this.records.relay
    const { target_id: hostId, project_id } = run.place
    const { session_id, turn_id } = report
    // Made from the run's id, so later passes find the earlier stop and don't enqueue another.
    const operation_id = `stop_${run.id}`
    // With no turn reported yet nothing is sent; a later pass tries again once a report names one.
    if (!turn_id || hasEnded(report) || operations.find(hostId, operation_id)) return
    operations.enqueue(hostId, { operation_id, kind: 'session.stop', project_id, session_id, turn_id })
  }
}
