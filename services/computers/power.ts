/*
 * Moves computers through their states in the registry and keeps the charging in step. A start
 * leads to `starting`, the first claim to `ready`, where charging begins, and a stop to
 * `stopping`, until the report that the processes are gone sets the final state and makes the last
 * charge. In between, repeated reviews charge the running time and call for a stop when the
 * planned time or the quota is reached. These methods change only records and the relay's
 * operations, and start or kill no process themselves.
 */
import type { Memberships } from '../membership/memberships.ts'
import type { Relay } from '../relay/relay.ts'
import { minuteMs, secondMs } from '../store/durations.ts'
import type { Meter, MeterDependencies } from './meter.ts'
import { type Consent, isOfferId, offerRevision, type Tariff } from './offers.ts'
import { refusal } from './refusals.ts'
import { type Computer, isOff } from './registry.ts'

interface PowerDependencies extends MeterDependencies {
  meter: Meter
  tariff: Tariff
  memberships: Memberships
  relay: Relay
  /** Whether this machine can run a computer at all. */
  isEnabled(): boolean
}

export interface ShutdownRequest {
  /**
   * The run that the plan is meant for; each start raises it by one.
   */
  epoch: number
  expected_revision: number
  /**
   * Null calls off the planned stop.
   */
  after_minutes: number | null
}

export const scheduledStop = 'CLOUD_SCHEDULED_SHUTDOWN'
const mostComputers = 5
const chargeEveryMs = 10 * secondMs

/**
 * The keys are the shortages that the meter reports; `reason` is stored with the computer and
 * `notice` is shown to the account.
 */
const shortages = {
  quota: { reason: 'CLOUD_QUOTA_EXHAUSTED', notice: '智能体额度已用完' },
  advance: { reason: 'CLOUD_ADVANCE_EXHAUSTED', notice: '一小时预支已用完' },
}

/** Decides which state each computer is in. The supervisor makes the processes follow, and reports back. */
export class Power {
  constructor(private readonly dependencies: PowerDependencies) {}

  /** Makes a computer and starts it. */
  create(accountId: number, wanted: Consent & { offer_id: string; offer_revision: number }): Computer {
    const { registry, meter, tariff } = this.dependencies
    this.requireService(accountId)
    if (!isOfferId(wanted.offer_id) || wanted.offer_revision !== offerRevision) throw refusal('CLOUD_OFFER_CHANGED')
    if (registry.list(accountId).length >= mostComputers) throw refusal('CLOUD_COMPUTER_LIMIT')
    tariff.requireConsent(wanted)
    meter.repayAdvances(accountId)
    // A new computer needs units that are really left. An allowed advance changes only the code of
    // the refusal.
    if (meter.unitsLeft(accountId) === 0) {
      const isAdvancing = meter.preferences(accountId).allow_advance
      throw refusal(isAdvancing ? 'CLOUD_ADVANCE_NEW_COMPUTER_FORBIDDEN' : 'CLOUD_QUOTA_INSUFFICIENT')
    }
    // The computer is added before `start` makes its own checks, so call this within a
    // transaction, as the ledger does; otherwise a refusal there would leave the new record
    // behind.
    return this.start(accountId, registry.add(accountId, wanted.offer_id, tariff.consent.tariff_version).id, wanted)
  }

  /** One that runs already is left as it is. */
  start(accountId: number, id: string, consent: Consent): Computer {
    const { registry, meter, tariff } = this.dependencies
    const computer = registry.read(id, accountId)
    // The old run must be reported as ended first, or two runs of one computer could overlap.
    if (computer.state === 'stopping') throw refusal('CLOUD_STOP_NOT_CONFIRMED')
    if (!isOff(computer)) return computer
    this.requireService(accountId)
    tariff.requireConsent(consent)
    meter.repayAdvances(accountId)
    const shortage = meter.findShortage(registry.read(id))
    if (shortage) throw refusal(shortage === 'quota' ? 'CLOUD_QUOTA_INSUFFICIENT' : 'CLOUD_ADVANCE_EXHAUSTED')
    // The revision begins at 0 again, so it is the new epoch that exposes a shutdown request meant
    // for an earlier run. Clearing `stopAt` matters too: a time left from the last scheduled stop
    // would end this run at its first review.
    const run = { epoch: computer.epoch + 1, stopReason: null, shutdownRevision: 0, stopAt: null }
    return registry.update(id, { ...run, state: 'starting', tariffVersion: tariff.consent.tariff_version })
  }

  stop(accountId: number, id: string, stopReason: string | null = null): Computer {
    const { registry, relay } = this.dependencies
    const computer = registry.read(id, accountId)
    // The reason given first stays, even if another stop follows.
    if (computer.state === 'stopping') return computer
    if (isOff(computer)) return registry.update(id, { state: 'stopped' })
    // A submission that meets this code ends as cancelled by the stop, not as failed.
    relay.operations.withdraw(id, 'CLOUD_CANCELLED_BEFORE_DISPATCH')
    return registry.update(id, { state: 'stopping', stopReason })
  }

  scheduleShutdown(computer: Computer, { epoch, expected_revision, after_minutes }: ShutdownRequest): Computer {
    const { registry, now } = this.dependencies
    if (computer.state === 'stopping') throw refusal('CLOUD_SHUTDOWN_TOO_LATE')
    if (computer.state !== 'ready') throw refusal('CLOUD_SHUTDOWN_UNAVAILABLE')
    // Of two windows that both saw revision 2, the first moves it to 3 and the second is refused,
    // so neither overwrites a plan it hasn't seen.
    if (epoch !== computer.epoch || expected_revision !== computer.shutdownRevision) {
      throw refusal('CLOUD_SHUTDOWN_CHANGED')
    }
    const stopAt = after_minutes === null ? null : now() + after_minutes * minuteMs
    return registry.update(computer.id, { stopAt, shutdownRevision: expected_revision + 1 })
  }

  /** Its program has made its first claim. */
  noteReady({ id }: Computer): void {
    // Charging counts from here, so the time spent starting is free.
    this.dependencies.registry.update(id, { state: 'ready', chargedUntil: this.dependencies.now() })
  }

  /** Its processes are gone. Only one that is `recovering` goes on with the operations that it was given. */
  noteEnded(id: string, state: 'stopped' | 'recovering' | 'error'): void {
    const { registry, relay, database } = this.dependencies
    database.transaction(() => {
      // With a least step of 0, the last few seconds are charged too. This must come before
      // `chargedUntil` is cleared, since null means that nothing is to be charged.
      const { stopReason, stopAt } = this.chargeUntilLastClaim(registry.read(id), 0)
      relay.hosts.disable(id)
      // A recovering computer must still stop at its planned time. After a scheduled stop the time
      // merely stays on record until the next start.
      const keepsPlan = state === 'recovering' || stopReason === scheduledStop
      registry.update(id, { state, chargedUntil: null, stopAt: keepsPlan ? stopAt : null })
      if (state === 'recovering') return
      relay.operations.withdraw(id, 'CLOUD_CANCELLED_BEFORE_DISPATCH')
      // The next start may be days away. It is to tell what became of this one, not to carry it out.
      const unanswered = relay.operations.findNext(id)
      if (unanswered) relay.operations.askOnlyForReceipt(id, unanswered.operation.operation_id)
    })
  }

  /** Charges a ready computer, and stops it when its time or its quota is over. */
  review(given: Computer): void {
    const { meter, registry, billingNotices, now } = this.dependencies
    const { id, accountId, name, stopAt } = given
    // No charge is needed on this path: `noteEnded` makes the last one, and it goes no further
    // than `stopAt`.
    if (stopAt !== null && now() >= stopAt) return void this.stop(accountId, id, scheduledStop)
    meter.repayAdvances(accountId)
    const shortage = meter.findShortage(this.chargeUntilLastClaim(registry.read(id), chargeEveryMs))
    if (!shortage) return
    this.stop(accountId, id, shortages[shortage].reason)
    billingNotices.add(accountId, `${shortages[shortage].notice}，「${name}」已停止。已保存文件保留。`)
  }

  private chargeUntilLastClaim(computer: Computer, leastMs: number): Computer {
    const { meter, relay } = this.dependencies
    const { id, chargedUntil, stopAt } = computer
    // Charges reach to the last claim, not to the present, so a silent computer costs nothing
    // more. With a claim at 70 s and a stop planned for 65 s, the charge ends at 65 s.
    const until = Math.min(relay.hosts.find(id)?.claimedAt ?? 0, stopAt ?? Number.POSITIVE_INFINITY)
    // Charged until 60 s and last claimed at 67 s, a computer is left alone by a review, which
    // wants a step of 10 s, but is charged the 7 s when it ends.
    return chargedUntil !== null && Math.abs(until - chargedUntil) >= leastMs ? meter.charge(computer, until) : computer
  }

  /**
   * Checked only when a run is about to begin; `start` returns a running computer before it gets
   * here.
   */
  private requireService(accountId: number): void {
    if (!this.dependencies.isEnabled()) throw refusal('CLOUD_NOT_ENABLED')
    if (!this.dependencies.memberships.findTier(accountId)) throw refusal('CLOUD_SERVICE_NOT_ACTIVE')
  }
}
