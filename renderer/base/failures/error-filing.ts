/*
 * Sends an error report to the desktop when the store starts and turns each answer into a status
 * text for the view. A failed call counts as unsent; unsent and queued both schedule the same send
 * again, while the other answers end the loop. Copying the id runs beside this and sets only its
 * own field of the state.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { type ErrorReport, longestErrorReportMessage } from '../../../common/error-report.ts'
import { askDesktop } from '../ask-desktop.ts'
import { Store } from '../store/index.ts'

const retryAfterMs = 15_000

const statusTexts = {
  sending: '正在上报错误记录',
  sent: '错误记录已上报',
  queued: '错误记录已加入待上报队列',
  unsent: '错误记录待上报',
  rejected: '错误记录未被接收，请复制报错编号并联系支持',
  disabled: '诊断服务当前暂停，后台恢复后会继续处理',
}

interface ErrorFilingState {
  statusText: string
  copy?: 'done' | 'failed'
}

/** Files one report, again and again under the same id until the desktop has a final answer. */
export class ErrorFiling extends Store<ErrorFilingState> {
  constructor(
    private readonly desktop: DesktopApi,
    readonly report: ErrorReport,
  ) {
    super({ statusText: statusTexts.sending })
  }

  protected override onStart(): void {
    void this.send()
  }

  async copyId(): Promise<void> {
    const answer = await askDesktop(() => this.desktop.copyText(this.report.id))
    this.set({ copy: answer.ok ? 'done' : 'failed' })
  }

  private async send(): Promise<void> {
    // Shortens a copy, so `report` keeps its full message.
    const report = { ...this.report, message: this.report.message.slice(0, longestErrorReportMessage) }
    const answer = await askDesktop(() => this.desktop.reportError(report))
    const status = answer.ok ? answer.value.status : 'unsent'
    this.set({ statusText: statusTexts[status] })
    // The wait runs from the answer, not from the request, so a slow call isn't overtaken by its
    // own retry.
    if (status === 'queued' || status === 'unsent') this.timers.after(retryAfterMs, () => this.send())
  }
}
