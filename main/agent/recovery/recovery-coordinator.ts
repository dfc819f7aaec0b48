import { type GatewayCancelTarget, isRecovering, type RecoveryRecord } from '../../../common/conversation/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { unlessAborted } from '../../../lib/waiting/unless-aborted.ts'
import { within } from '../../../lib/waiting/within.ts'
import {
  type AttemptResult,
  backOffOf,
  hasGivenUp,
  isSoundRecord,
  mayBegin,
  nextRecord,
  outOfTime,
  type RecoveryRequest,
  reasonToGiveUp,
} from './recovery-rules.ts'

/** For one attempt, and for one stop. */
const stepLimitMs = 15_000

export interface RecoveryCoordinatorDependencies {
  /** As it was saved last, perhaps before a restart. */
  stored: RecoveryRecord | undefined
  clock: Clock
  newId(): string
  save(record: RecoveryRecord): Promise<void>
  attempt(record: RecoveryRecord, signal: AbortSignal): Promise<AttemptResult>
  /** Ends whatever the task still runs, and returns whether that is confirmed. */
  stop(): Promise<boolean>
  unsettledModelRequests(): GatewayCancelTarget[]
  onError(error: unknown): void
}

/** Decides when an interrupted task is checked and when that is given up. What a check does lies elsewhere. */
export class RecoveryCoordinator {
  private record: RecoveryRecord | undefined
  private readonly timers = new Timers()
  private cancelTimer: (() => void) | undefined
  private runningAttempt: AbortController | undefined
  private closed = false

  constructor(private readonly dependencies: RecoveryCoordinatorDependencies) {
    this.record = structuredClone(dependencies.stored)
  }

  get snapshot(): RecoveryRecord | undefined {
    return structuredClone(this.record)
  }

  async begin(request: RecoveryRequest): Promise<void> {
    if (this.closed || !mayBegin(this.record, request)) return
    const { clock, newId } = this.dependencies
    this.record = nextRecord(this.record, request, clock.now(), newId)
    await this.defer(this.record, backOffOf(this.record))
  }

  /** Goes on with a recovery that a restart has interrupted. */
  async restore(): Promise<void> {
    const { record } = this
    if (this.closed || !record || !isRecovering(record)) return
    if (isSoundRecord(record)) return this.defer(record, this.restOfWait(record))
    record.attempt = 0
    record.generation = 0
    await this.finish(record, '恢复记录不完整，已停止自动恢复')
  }

  /** One that has succeeded stays so: as cancelled it would ask for a check, and bar every later automatic one. */
  async cancel(): Promise<void> {
    if (!this.record || this.record.phase === 'recovered') return
    this.end(this.record, 'cancelled')
    await this.publish(this.record)
  }

  async confirmStopped(): Promise<void> {
    if (!this.record || !hasGivenUp(this.record)) return
    this.record.stopConfirmed = true
    await this.publish(this.record)
  }

  close(): void {
    this.closed = true
    this.timers.close()
    this.runningAttempt?.abort()
  }

  /** No wait outlasts its recovery, unless the clock was set back while the application was closed. */
  private restOfWait({ nextAt = 0, startedAt, deadline }: RecoveryRecord): number {
    const restMs = Math.max(0, nextAt - this.now())
    return restMs <= deadline - startedAt ? restMs : 0
  }

  private async defer(record: RecoveryRecord, delayMs: number): Promise<void> {
    if (!this.isCurrent(record)) return
    const nextAt = this.now() + delayMs
    const reason = reasonToGiveUp(record, nextAt)
    if (reason) return this.finish(record, reason)
    record.phase = 'waiting'
    record.nextAt = nextAt
    await this.publish(record)
    if (!this.isCurrent(record)) return
    this.cancelTimer = this.timers.after(delayMs, () => void this.run(record).catch(this.dependencies.onError))
  }

  private async run(record: RecoveryRecord): Promise<void> {
    if (!this.isCurrent(record)) return
    if (this.now() >= record.deadline) return this.finish(record, outOfTime)
    record.phase = 'checking'
    record.attempt++
    delete record.nextAt
    await this.publish(record)
    if (!this.isCurrent(record)) return

    const result = await this.attempt(record)
    if (!this.isCurrent(record)) return
    if (!result) return this.afterTimeout(record)
    return result.confirmed ? this.succeed(record) : this.afterFailure(record, result)
  }

  /** Returns nothing when the attempt ran out of time. */
  private async attempt(record: RecoveryRecord): Promise<AttemptResult | undefined> {
    const controller = new AbortController()
    this.runningAttempt = controller
    const work = unlessAborted(this.dependencies.attempt(structuredClone(record), controller.signal), controller.signal)
    const result = await within<AttemptResult>(
      Math.min(stepLimitMs, record.deadline - this.now()),
      work.catch(() => ({ confirmed: false, reason: '连接暂不可用' })),
    )
    if (!result) controller.abort()
    if (this.runningAttempt === controller) this.runningAttempt = undefined
    return result
  }

  /** The attempt may have resumed the turn, so the next one must not begin while that could still run. */
  private async afterTimeout(record: RecoveryRecord): Promise<void> {
    if (await this.stopExecution()) return this.afterFailure(record, { confirmed: false, reason: '本次连接超时' })
    await this.finish(record, '执行状态仍待确认', false)
  }

  private async afterFailure(record: RecoveryRecord, failure: AttemptResult & { confirmed: false }): Promise<void> {
    if (!this.isCurrent(record)) return
    if (failure.permanent) return this.finish(record, failure.reason || '此任务暂不能自动恢复')
    record.reason = failure.reason
    await this.defer(record, Math.max(backOffOf(record), failure.retryAfterMs ?? 0))
  }

  private succeed(record: RecoveryRecord): Promise<void> {
    record.phase = 'recovered'
    record.confirmedAt = this.now()
    record.cancelPending = false
    delete record.stopConfirmed
    delete record.reason
    return this.publish(record)
  }

  /** `stopOutcome` is that of a stop that was tried just now. */
  private async finish(record: RecoveryRecord, reason: string, stopOutcome?: boolean): Promise<void> {
    if (!this.isCurrent(record)) return
    record.reason = reason
    this.end(record, 'failed')
    await this.publish(record)
    const stopConfirmed = stopOutcome ?? (await this.stopExecution())
    if (this.closed || this.record !== record) return
    record.stopConfirmed = stopConfirmed
    await this.publish(record)
  }

  /** The new generation makes the runtime refuse whatever the old one still has on its way. */
  private end(record: RecoveryRecord, phase: 'failed' | 'cancelled'): void {
    record.phase = phase
    record.generation++
    delete record.nextAt
    this.cancelTimer?.()
    this.runningAttempt?.abort()
  }

  /** A recovery that can't be written down ends: a restart wouldn't know what it had done. */
  private async publish(record: RecoveryRecord): Promise<void> {
    try {
      await this.save(record)
    } catch (error) {
      if (this.record === record) await this.failUnsaved(record)
      throw error
    }
  }

  private async failUnsaved(record: RecoveryRecord): Promise<void> {
    record.reason = '恢复状态无法保存，自动恢复已停止'
    this.end(record, 'failed')
    record.stopConfirmed = await this.stopExecution()
    // The caller hears of the first failure.
    if (this.record === record) await this.save(record).catch(() => {})
  }

  private save(record: RecoveryRecord): Promise<void> {
    const requests = this.dependencies.unsettledModelRequests()
    if (requests.length > 0) record.modelRequests = requests
    if (hasGivenUp(record)) record.cancelPending = record.stopConfirmed !== true
    return this.dependencies.save(structuredClone(record))
  }

  private async stopExecution(): Promise<boolean> {
    const confirmed = this.dependencies.stop().catch(() => false)
    return (await within(stepLimitMs, confirmed)) ?? false
  }

  private isCurrent(record: RecoveryRecord): boolean {
    return !this.closed && this.record === record && !hasGivenUp(record)
  }

  private now(): number {
    return this.dependencies.clock.now()
  }
}
