/*
 * Keeps the last failure of a workbench read and drives the recovery from it. `report` takes a
 * result and, after a transient failure, sets one timer; when that is due, `recover` checks the
 * connection, reads the workbench again and reports the outcome, which may set the next timer.
 * Coming online, focus and a resumed connection enter the same path with the count of retries back
 * at zero.
 */
import type { BridgeFailure, BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import { asErrorCode, type ErrorCode, isTransientConnection } from '../../../common/errors/index.ts'
import { type CancelTimer, onWindowEvent, raiseWindowEvent, Store } from '../../base/index.ts'

interface WorkbenchConnectionDependencies {
  desktop: DesktopApi
  /** Reads the workbench again. Returns nothing when that read was overtaken. */
  reload: () => Promise<BridgeResult<unknown> | undefined>
}

const connectionRetryDelays = [1000, 3000, 8000]
const wakeDelayMs = 500

const accountChangeCodes: ErrorCode[] = [
  'AUTH_REQUIRED',
  'SESSION_EXPIRED',
  'SESSION_INVALID',
  'LOGIN_REQUIRED',
  'SESSION_CHANGED',
  'ACCOUNT_CHANGED',
]

export function connectionCheckFailure(message: string): BridgeFailure {
  return { ok: false, code: asErrorCode('CONNECTION_CHECK_FAILED'), message }
}

/** Watches how the workbench's reads end, and gets the connection back after those that the network spoiled. */
export class WorkbenchConnection extends Store<{ failure: BridgeFailure | null; recovering: boolean }> {
  private reports = 0
  private retries = 0
  private cancelTimer?: CancelTimer

  constructor(private readonly dependencies: WorkbenchConnectionDependencies) {
    super({ failure: null, recovering: false })
  }

  protected override onStart(): void {
    const wake = () => this.wake()
    this.endWithView(
      onWindowEvent('online', wake),
      onWindowEvent('focus', wake),
      this.dependencies.desktop.onConnectionResume(wake),
    )
  }

  report(result: BridgeResult<unknown> | undefined): void {
    if (this.ended || !result) return
    // A recovery compares this number to learn whether a newer result came while it waited.
    this.reports++
    this.cancelTimer?.()
    this.set({ failure: result.ok ? null : result })
    if (result.ok) this.retries = 0
    else if (accountChangeCodes.includes(result.code)) raiseWindowEvent('vrd:account-changed')
    this.scheduleRetry()
  }

  retry(): void {
    if (this.state.recovering) return
    this.retries = 0
    void this.recover()
  }

  /** Only hides the failure: a retry that is due still happens. */
  dismiss(): void {
    this.set({ failure: null })
  }

  private wake(): void {
    if (this.state.recovering) return
    this.retries = 0
    // Without `onDue`, a recovery on waking uses up none of the three delays. Two wakes within 500
    // ms make one recovery.
    this.recoverAfter(wakeDelayMs)
  }

  private scheduleRetry(): void {
    const { failure, recovering } = this.state
    // After the third retry the index finds undefined, and the series rests until `retries` is
    // reset.
    const delayMs = connectionRetryDelays[this.retries]
    if (recovering || !isTransientConnection(failure) || !delayMs) return
    // Each change that meets the failure again puts the retry off, and must not use it up.
    this.recoverAfter(delayMs, () => this.retries++)
  }

  private recoverAfter(delayMs: number, onDue?: () => void): void {
    this.cancelTimer?.()
    this.cancelTimer = this.timers.after(delayMs, () => {
      onDue?.()
      void this.recover()
    })
  }

  private async recover(): Promise<void> {
    if (this.ended) return
    this.cancelTimer?.()
    this.set({ recovering: true })
    const { reports } = this
    const isOvertaken = () => this.ended || reports !== this.reports
    const recovery = await this.dependencies.desktop
      .recoverConnection()
      .catch(() => connectionCheckFailure('连接检查未完成，请重试。'))
    const result = recovery.ok && !isOvertaken() ? await this.dependencies.reload() : recovery
    // The store's reload is quiet, so its outcome has to be reported here, unless a newer report
    // has come.
    if (!isOvertaken()) this.report(result)
    this.set({ recovering: false })
    // A report made while `recovering` was set could schedule nothing, so that is made up for
    // here.
    this.scheduleRetry()
  }
}
