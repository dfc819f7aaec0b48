/*
 * Turns the runtime's question calls into records in the session's map and leads the user's
 * actions to the lease that may answer each call. Opening, actions, suspension and ticks run one
 * at a time through a queue, while heartbeats, touches and interruptions take effect at once, even
 * during a running step. Records are saved and outlive the connection; leases exist in memory, and
 * a record without one can't be answered until the runtime repeats its call. While there are
 * leases, a repeating tick checks for due defaults and missing echoes.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type HitlAction,
  type HitlActionResult,
  type HitlPolicy,
  type HitlQuestionRecord,
  type HitlQuestionSet,
  type HitlRecords,
  type HitlStatus,
  isHitlOpen,
  isHitlSettled,
} from '../../../common/questions/index.ts'
import { type Clock, newId, systemClock } from '../../../lib/pure/clock.ts'
import { fieldsOf, lookUp } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { disconnected, HitlLease, type PendingCall } from './hitl-lease.ts'
import { hasSecret, interruptRecord, isSent, makeManual, modeOf, moveTo, newRecord } from './record-changes.ts'
import { isOperation, screenAction } from './screen-action.ts'
import { validateHitlQuestions } from './validate-questions.ts'

/**
 * Timeouts are noticed on a tick, so they run slightly late: a default due at 60 250 ms leaves
 * with the tick at about 60 400.
 */
const tickMs = 200

export interface HitlDiagnostic {
  /**
   * An operation that isn't known is logged as `invalid`, which keeps arbitrary input out of the
   * diagnostics.
   */
  operation: HitlAction['operation'] | 'invalid'
  /** A salted hash, so that logs never carry the key. */
  request: string
  before: HitlStatus | 'unknown'
  after: HitlStatus | 'unknown'
  /**
   * The result's code, `HITL_OK` without a result, the error's own code, or `HITL_FAILED` for an
   * error without one.
   */
  code: string
  time: number
}

export interface HitlBrokerDependencies {
  /** The session's own map, which the broker changes. */
  records(): HitlRecords
  persist(): Promise<void>
  changed(): void
  /**
   * Asked again on the ticks of a timed question, so a switch to manual also reaches one that is
   * already open.
   */
  policy(): Promise<HitlPolicy>
  diagnostic(diagnostic: HitlDiagnostic): void
  clock?: Clock
}

export interface QuestionCall extends PendingCall {
  key: string
  turnId: string
  callId: string
  arguments: unknown
  /** `request_user_input_async`, which may use the short form and is never timed. */
  isAsync: boolean
}

/** Keeps the questions of one agent connection, and answers each of the runtime's calls at most once. */
export class HitlBroker {
  private readonly queue = new SerialQueue()
  private readonly timers = new Timers()
  private readonly leases = new Map<string, HitlLease>()
  /**
   * Differs for each broker, so hashes of the same key can be matched within one connection but
   * not across two.
   */
  private readonly salt = newId()
  private readonly clock: Clock
  /**
   * Set while a tick is planned or waits in the queue, which keeps a second chain of ticks from
   * starting.
   */
  private cancelTick: (() => void) | undefined

  constructor(private readonly dependencies: HitlBrokerDependencies) {
    this.clock = dependencies.clock ?? systemClock
  }

  /** Resolves once the question is saved; the answer goes to `call.reply` later. */
  open(call: QuestionCall): Promise<void> {
    return this.queue.run(async () => {
      await call.check()
      const input = validateHitlQuestions(call.arguments, call.isAsync)
      const existing = this.findReopenable(call.key, input)
      const policy = await this.dependencies.policy()
      // The turn may have changed while the policy was read. Up to here no record has been
      // touched, so a failure leaves nothing behind.
      await call.check()

      // A reopened question gets no plan default; it goes to the user.
      const takesPlanDefault = !existing && policy.planAutoDefaults === true && allowsPlanDefault(call, input)
      if (existing) makeManual(existing)
      const lease = this.lease(existing ?? this.createRecord(call, input, policy, takesPlanDefault), call)
      // The question must be saved before a default may answer it, since a failed save ends the
      // lease.
      await this.saveOpened(lease)
      this.scheduleTick()
      if (takesPlanDefault) await lease.submit('plan_default')
    })
  }

  action(action: HitlAction): Promise<HitlActionResult | undefined> {
    // Before the wait for the queue, so that a default that is due can't overtake the user.
    if (['interact', 'draft', 'submit', 'terminate'].includes(action.operation)) this.touch(action.key)
    return this.queue.run(async () => {
      // Read inside the queue, so it is the status that this action meets and not the one at the
      // time of the click.
      const before = this.statusOf(action.key)
      try {
        const result = await this.apply(action)
        // Heartbeats without a result go unreported, as they would drown the other diagnostics.
        if (result || action.operation !== 'heartbeat') this.report(action, before, result?.code ?? 'HITL_OK')
        return result
      } catch (error) {
        const { code } = fieldsOf(error)
        this.report(action, before, typeof code === 'string' ? code : 'HITL_FAILED')
        throw error
      }
    })
  }

  heartbeat(): void {
    for (const lease of this.leases.values()) lease.heartbeat()
  }

  touch(key: string): void {
    this.leases.get(key)?.touch()
  }

  /** Takes every question out of automatic handling. */
  suspend(): Promise<void> {
    // The touch comes before the wait for the queue, so a default that is still being saved is
    // stopped as well.
    for (const lease of this.leases.values()) lease.touch()
    return this.queue.run(async () => {
      const timed = this.allRecords().filter(
        ({ status }) => status === 'waiting_timed' || status === 'awaiting_presentation',
      )
      for (const record of timed) makeManual(record)
      if (timed.length > 0) await this.save()
    })
  }

  /** The connection to the runtime is gone. */
  interrupt(): void {
    // Dropping a lease withdraws an answer that hasn't left. This must precede the interruption of
    // the records, or that answer would be taken for one in doubt.
    for (const key of this.leases.keys()) this.dropLease(key)
    this.cancelTick?.()
    this.cancelTick = undefined
    const open = this.allRecords().filter(isHitlOpen)
    for (const record of open) interruptRecord(record)
    // Not awaited, because the caller needs no result and `trySave` absorbs a failed write.
    if (open.length > 0) void this.trySave()
  }

  private findReopenable(key: string, input: HitlQuestionSet): HitlQuestionRecord | undefined {
    // One open question blocks every other key, including a question whose answer was sent but has
    // no echo yet.
    if (this.allRecords().some(other => other.key !== key && isHitlOpen(other))) throw new Error('HITL_ALREADY_PENDING')
    const record = this.findRecord(key)
    if (!record) return undefined
    // Compares the validated inputs, so differences that validation removes don't count as a
    // change.
    if (JSON.stringify(record.input) !== JSON.stringify(input)) throw new Error('HITL_REQUEST_CHANGED')
    if (isHitlSettled(record)) throw new Error('HITL_ALREADY_ANSWERED')
    if (isSent(record)) throw new Error('HITL_SUBMISSION_PENDING')
    return record
  }

  private createRecord(call: QuestionCall, input: HitlQuestionSet, policy: HitlPolicy, takesPlanDefault: boolean) {
    const { key, turnId, callId } = call
    const mode = modeOf(input, call.isAsync, policy)
    const timeoutSeconds = policy.hitlTimeoutSeconds
    const createdAt = this.clock.now()
    const record = newRecord({ key, turnId, callId, input }, { mode, timeoutSeconds, createdAt })
    // A question that takes the plan default is answered within the same `open`, so it needs no
    // deadline. Otherwise one created at 1 000 ms with 60 seconds gets the deadline 61 000, in
    // wall-clock time, while the lease measures the wait by itself.
    if (mode === 'timed' && !takesPlanDefault) {
      moveTo(record, 'waiting_timed', { deadline: createdAt + timeoutSeconds * 1000 })
    }
    // Enters the map before the save, so that `persist` finds it there.
    this.dependencies.records()[key] = record
    return record
  }

  private lease(record: HitlQuestionRecord, call: PendingCall): HitlLease {
    const lease = new HitlLease({
      record,
      call,
      clock: this.clock,
      policy: () => this.dependencies.policy(),
      save: () => this.save(),
      trySave: () => this.trySave(),
    })
    // A repeated call replaces the lease of the earlier one. The old lease must go before the new
    // one is set, because dropping deletes by key.
    this.dropLease(record.key)
    this.leases.set(record.key, lease)
    return lease
  }

  private dropLease(key: string): void {
    this.leases.get(key)?.drop()
    this.leases.delete(key)
  }

  private async saveOpened({ record }: HitlLease): Promise<void> {
    try {
      await this.save()
    } catch (error) {
      this.dropLease(record.key)
      // An open record without a lease would block later questions. As interrupted it lets them
      // through, and the same call can still reopen it.
      moveTo(record, 'interrupted', { error: '问题未能保存。' })
      this.dependencies.changed()
      throw error
    }
  }

  private async apply(action: HitlAction): Promise<HitlActionResult | undefined> {
    const record = this.findRecord(action.key)
    if (!record) throw new DesktopError('HITL_UNKNOWN', '提问记录不存在，请重新读取会话。')
    // Comes before the lease is looked up, so a repeated submission to a settled question gets its
    // answer even after the connection is gone.
    const result = screenAction(record, action)
    if (result) return result
    const lease = this.leases.get(action.key)
    if (!lease) throw disconnected()
    return lease.apply(action)
  }

  /** The next tick is planned when this one has ended, so that a slow disk doesn't pile them up. */
  private scheduleTick(): void {
    if (this.cancelTick || this.leases.size === 0) return
    this.cancelTick = this.timers.after(tickMs, () => {
      void this.queue.run(async () => {
        this.cancelTick?.()
        // Cleared before the next tick is planned, since `scheduleTick` returns at once while it
        // is set.
        this.cancelTick = undefined
        await this.tick()
        this.scheduleTick()
      })
    })
  }

  private async tick(): Promise<void> {
    for (const [key, lease] of this.leases) {
      // The history can settle a record without the broker's help, so this is where the broker
      // notices and lets go of the lease.
      if (isHitlSettled(lease.record)) this.dropLease(key)
      else await lease.tick()
    }
  }

  private async save(): Promise<void> {
    // Announces the change after it is stored, whereas `trySave` announces it first because its
    // write may fail.
    await this.dependencies.persist()
    this.dependencies.changed()
  }

  private async trySave(): Promise<void> {
    this.dependencies.changed()
    // The record is right in memory and goes to the disk with the next save. What caused this one is the news.
    await this.dependencies.persist().catch(() => {})
  }

  private report({ key, operation }: HitlAction, before: HitlDiagnostic['before'], code: string): void {
    this.dependencies.diagnostic({
      operation: isOperation(operation) ? operation : 'invalid',
      request: sha256Hex(`${this.salt}${key}`).slice(0, 16),
      before,
      after: this.statusOf(key),
      code,
      time: this.clock.now(),
    })
  }

  private statusOf(key: string): HitlDiagnostic['before'] {
    return this.findRecord(key)?.status ?? 'unknown'
  }

  private findRecord(key: string): HitlQuestionRecord | undefined {
    return lookUp(this.dependencies.records(), key)
  }

  private allRecords(): HitlQuestionRecord[] {
    return Object.values(this.dependencies.records())
  }
}

/** A short question without options of its own has only ours, and "wait for me" is no answer in a plan. */
function allowsPlanDefault(call: QuestionCall, input: HitlQuestionSet): boolean {
  // Looks at the raw arguments, because validation may have given the question options that the
  // runtime didn't send.
  const { questions } = fieldsOf(call.arguments)
  const haveOptions = Array.isArray(questions) && questions.every(question => Array.isArray(fieldsOf(question).options))
  return haveOptions && input.purpose !== 'human_action' && !hasSecret({ input })
}
