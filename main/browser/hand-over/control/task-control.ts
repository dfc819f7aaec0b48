/*
 * Holds the lease of one task as a state machine: idle, agent, pausing, human, resuming and back
 * to agent. Every step writes through change, which announces the new lease; renew also raises the
 * epoch, and passAuthority the authority epoch as well. A step that waits keeps the check from
 * passAuthority and calls it after the wait, so the latest step wins and older ones fail as stale.
 * Commands of the agent are tracked, and pausing, cancelling and a completed end wait for them
 * before the browser changes hands.
 */
import type { Clock } from '../../../../lib/pure/clock.ts'
import { type BrowserControlLease, executionOf, type PauseReason, type ResumeIntent, staleControl } from './lease.ts'
import { withinLimit } from './within-limit.ts'

const confirmationLimitMs = 6000

export interface TaskControlDependencies {
  clock: Clock
  /**
   * Operations are told apart by these ids alone, so they must not repeat.
   */
  newId(): string
  /**
   * Called after the new lease is in place, so a listener that reads the control sees the same
   * state.
   */
  changed(lease: BrowserControlLease): void
}

/** Whose turn it is, if not the task's own. */
export interface Execution {
  executionTaskId?: string
  turnId?: string
}

type Changes = Partial<BrowserControlLease>
type Check = () => void

/** One task's lease, and the steps that change it. Each replaces the lease, so a copy that was handed out stays as it is. */
export class TaskControl {
  lease: BrowserControlLease
  intent: ResumeIntent | undefined
  attempt: { operationId: string; outcome: Promise<void> } | undefined
  /** The number of resumes that were verified. */
  resumeRevision = 0
  private readonly commands = new Set<Promise<unknown>>()
  /**
   * The operation that cancel is stopping. It keeps stopped from starting a second cancel when the
   * agent reports its end meanwhile.
   */
  private cancelling: string | undefined
  private isRemoved = false

  constructor(
    taskId: string,
    readonly dependencies: TaskControlDependencies,
  ) {
    this.lease = this.idleLease({ taskId, epoch: 0, authorityEpoch: 0 })
  }

  claim(tabId?: string): BrowserControlLease {
    // A lease in use is claimed again only in the agent phase; assert throws in the others.
    if (this.lease.phase !== 'idle') this.assert()
    else this.passAuthority({ phase: 'agent', cycleId: this.dependencies.newId(), ...this.newOperation() })
    // From idle at epoch 0, a claim with a tab ends at epoch 2 but authority epoch 1, since
    // choosing the tab doesn't change who may act. Claiming the same tab again changes nothing.
    if (tabId && tabId !== this.lease.tabId) this.renew({ tabId })
    return this.lease
  }

  setExecution(executionTaskId: string, turnId?: string): void {
    const { phase } = this.lease
    // Ignored without an error while the user has control or a hand-over runs, so that a late
    // report can't disturb it.
    if ((phase !== 'idle' && phase !== 'agent') || this.isOf({ executionTaskId, turnId })) return
    this.renew({ executionTaskId, turnId, cycleId: this.dependencies.newId(), ...this.newOperation() })
  }

  /** Fails unless the agent may act now. */
  assert({ epoch = this.lease.epoch, allowResuming = false } = {}): BrowserControlLease {
    const { phase } = this.lease
    // Compared first, so a caller with an old epoch learns that it is stale and not which phase
    // came after. Without an epoch only the phase counts.
    if (epoch !== this.lease.epoch) throw staleControl()
    if (phase === 'human' || phase === 'pausing') throw new Error('HUMAN_CONTROL')
    if (phase === 'idle') throw new Error('BROWSER_NOT_ACTIVE')
    if (phase === 'resuming' && !allowResuming) throw new Error('FRESH_OBSERVATION_REQUIRED')
    return this.lease
  }

  observed(epoch: number): void {
    this.assert({ epoch, allowResuming: true })
  }

  /** The browser changes hands only once this command has settled. */
  track<T>(command: Promise<T>): Promise<T> {
    // What is kept resolves even if the command fails, so a failure can't break a pause. The
    // caller still gets it through the returned command.
    const settled: Promise<unknown> = Promise.allSettled([command]).then(() => this.commands.delete(settled))
    this.commands.add(settled)
    return command
  }

  async pause(reason: PauseReason = 'user_pause', detail?: string, limitMs = confirmationLimitMs) {
    if (this.lease.phase === 'human') {
      // The user's wish turns an existing pause into a hold. The epoch, operation and reason stay.
      if (reason === 'user_pause') this.change({ userHold: true })
      return this.lease
    }
    // After the other two reasons there is no hold.
    const userHold = reason === 'user_pause' || reason === 'recovery'
    // A pause during a pause begins anew with a higher epoch, and the earlier one then fails as
    // stale.
    const check = this.beginPausing({ userHold, reason, detail: detail?.slice(0, 500), ...this.newOperation() })
    await this.untilCommandsSettled(limitMs, 'PAUSE_UNCONFIRMED').catch(error => {
      // If a later step has taken over, this throws STALE_CONTROL before the error can be written
      // into that step's lease. Otherwise the phase stays pausing, and another pause can be tried.
      check()
      this.change({ error: '暂停尚未确认，网页保持只读。请重试暂停。' })
      throw error
    })
    check()
    this.change({ phase: 'human' })
    return this.lease
  }

  /** For steps that nobody waits for. A pause that fails says so in the lease, or was overtaken by a later step. */
  async pauseQuietly(reason: PauseReason, detail?: string, limitMs?: number): Promise<void> {
    await this.pause(reason, detail, limitMs).catch(() => {})
  }

  async cancel(operationId: string, stop: (check: Check) => unknown, limitMs = confirmationLimitMs): Promise<void> {
    if (this.lease.phase === 'idle' || this.lease.operationId !== operationId) throw staleControl()
    this.intent = undefined
    this.cancelling = operationId
    // The operation is kept here, unlike in pause, because stopped compares it with the one being
    // cancelled.
    const check = this.beginPausing({ userHold: true })
    try {
      await stop(check)
      check()
      await this.untilCommandsSettled(limitMs, 'CANCEL_UNCONFIRMED')
      check()
      this.clearExecution()
    } catch (error) {
      if (passes(check)) {
        // The retry must name the new operation, as the old one is refused from here on.
        this.change({ phase: 'human', reason: 'recovery', error: '取消尚未确认，请重试取消。', ...this.newOperation() })
      }
      throw error
    } finally {
      this.cancelling = undefined
    }
  }

  /** The agent was stopped by other means. */
  async stopped(execution: Execution = {}): Promise<void> {
    const { phase, operationId } = this.lease
    // A missing execution or turn in the report counts as a match.
    if (phase === 'idle' || !this.isOf(execution) || this.cancelling === operationId) return
    await this.cancel(operationId, check => check())
  }

  /** The agent's turn has ended. */
  async end(outcome: string, execution: Execution = {}): Promise<void> {
    if (this.lease.phase !== 'agent' || !this.isOf(execution)) return
    if (outcome !== 'completed') return void (await this.pause('recovery', '本轮执行已停止，请确认后继续。'))
    // The phase stays agent, but requests that carry the old epoch are refused while the last
    // commands settle.
    const check = this.passAuthority({})
    try {
      await this.untilCommandsSettled(confirmationLimitMs, 'PAUSE_UNCONFIRMED')
      check()
      this.clearExecution()
    } catch (error) {
      if (passes(check)) await this.pauseQuietly('recovery', '网页收尾尚未确认，请确认后继续。')
      throw error
    }
  }

  finish(): void {
    // Goes idle at once, without waiting for tracked commands.
    if (this.lease.phase === 'agent') this.clearExecution()
  }

  retireTab(tabId: string): void {
    if (this.lease.tabId !== tabId) return
    this.intent = undefined
    this.passAuthority({ tabId: null, ...this.newOperation() })
    // Read after the step above, so it describes the lease without the tab.
    const { phase, reason = 'recovery', detail, executionTaskId, turnId } = this.lease
    // An end that fails has paused the lease.
    if (phase === 'agent') this.end('completed', { executionTaskId, turnId }).catch(() => {})
    // The step above made the running pause or resume stale, and neither will finish the lease
    // now. A new pause brings it to the human phase.
    if (phase === 'pausing' || phase === 'resuming') void this.pauseQuietly(reason, detail)
  }

  selectRecoveryTab(operationId: string, tabId: string): void {
    const { lease } = this
    // Fits only a lease that has lost its tab, as after retireTab or restore.
    if (lease.phase !== 'human' || lease.tabId || lease.operationId !== operationId || !tabId) throw staleControl()
    this.intent = undefined
    this.passAuthority({ tabId, error: undefined, noticeDismissed: undefined, ...this.newOperation() })
  }

  notice(operationId: string, dismissed: boolean): void {
    if (this.lease.operationId !== operationId) throw staleControl()
    // The error is part of the value, so a dismissal recorded for one error differs from that for
    // the next.
    this.change({ noticeDismissed: dismissed ? JSON.stringify([operationId, this.lease.error ?? '']) : undefined })
  }

  approval(approvalPending: boolean): void {
    // The epoch stays, so a running resume finds the flag in its own check and fails with
    // APPROVAL_PENDING, not as stale.
    this.change({ approvalPending })
  }

  /** For a lease that was found in a stored record. */
  restore(tabId: string | null, executionTaskId = this.lease.taskId): void {
    this.passAuthority({ phase: 'human', reason: 'recovery', tabId, executionTaskId, ...this.newOperation() })
  }

  rename(taskId: string): void {
    this.intent = undefined
    // The running attempt fails at its next check, and nobody should join it any more.
    this.attempt = undefined
    this.resumeRevision = 0
    this.renew({ taskId, ...this.newOperation() })
    if (this.lease.phase !== 'idle') void this.pauseQuietly('recovery', '任务标识已更新，请确认后继续。')
  }

  /** The steps that still wait fail as stale. */
  remove(): void {
    this.isRemoved = true
  }

  change(changes: Changes): void {
    // A key given as undefined overwrites the old value, which is how steps clear a field.
    this.lease = { ...this.lease, ...changes, updatedAt: this.dependencies.clock.now() }
    this.dependencies.changed(this.lease)
  }

  /** Returns a check that fails once another step has come between. */
  passAuthority(changes: Changes): Check {
    this.renew({ ...changes, authorityEpoch: this.lease.authorityEpoch + 1 })
    const { epoch } = this.lease
    return () => {
      if (this.isRemoved || this.lease.epoch !== epoch) throw staleControl()
    }
  }

  private renew(changes: Changes): void {
    this.change({ ...changes, epoch: this.lease.epoch + 1 })
  }

  private beginPausing(changes: Changes): Check {
    const withoutResume = { resumePhase: undefined, resumeAttemptId: undefined, error: undefined }
    return this.passAuthority({ phase: 'pausing', ...withoutResume, ...changes })
  }

  private clearExecution(): void {
    this.intent = undefined
    // Drops the reason, hold, execution and tab but keeps both epochs. If they began again at 0,
    // an old check could match a later lease.
    this.lease = this.idleLease(this.lease)
    this.passAuthority({})
  }

  private idleLease(kept: Pick<BrowserControlLease, 'taskId' | 'epoch' | 'authorityEpoch'>): BrowserControlLease {
    const { taskId, epoch, authorityEpoch } = kept
    const updatedAt = this.dependencies.clock.now()
    return { taskId, epoch, authorityEpoch, updatedAt, phase: 'idle', tabId: null, cycleId: '', ...this.newOperation() }
  }

  private newOperation(): { operationId: string } {
    return { operationId: this.dependencies.newId() }
  }

  private isOf({ executionTaskId = this.lease.taskId, turnId = this.lease.turnId }: Execution): boolean {
    return executionTaskId === executionOf(this.lease) && turnId === this.lease.turnId
  }

  /** Also those that are tracked meanwhile. */
  private untilCommandsSettled(limitMs: number, code: string): Promise<void> {
    const drain = async () => {
      // Entries remove themselves when they settle. The loop looks again because a command may
      // have been added during the wait, and the limit covers all rounds together.
      while (this.commands.size > 0) await Promise.all(this.commands)
    }
    return withinLimit(limitMs, code, drain())
  }
}

export function passes(check: Check): boolean {
  try {
    check()
    return true
  } catch {
    return false
  }
}
