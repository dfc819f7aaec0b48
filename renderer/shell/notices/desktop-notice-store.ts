import type { DesktopNotice } from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, type CancelTimer, Store } from '../../base/index.ts'

const shownForMs = 7_000

interface DesktopNoticeState {
  notice?: DesktopNotice
  error: string
  opening: boolean
}

/** The newest message notice of one account revision, until it is opened, closed or old. */
export class DesktopNoticeStore extends Store<DesktopNoticeState> {
  private cancelHiding?: CancelTimer

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ error: '', opening: false })
  }

  protected override onStart(): void {
    this.endWithView(
      this.desktop.onDesktopNotice(notice =>
        this.show({ notice: notice?.revision === this.revision ? notice : undefined, error: '' }),
      ),
    )
  }

  async open(): Promise<void> {
    const { notice } = this.state
    if (!notice) return
    this.show({ opening: true })
    const answer = await askDesktop(() => this.desktop.openDesktopConversation(notice), '暂时无法打开消息，请重试。')
    // A notice that arrived meanwhile is neither the one that was opened nor the one that failed.
    if (this.state.notice !== notice) this.show({ opening: false })
    else this.show(answer.ok ? { opening: false, notice: undefined } : { opening: false, error: answer.message })
  }

  hide(): void {
    this.show({ notice: undefined })
  }

  private show(change: Partial<DesktopNoticeState>): void {
    this.set(change)
    this.cancelHiding?.()
    if (this.state.notice && !this.state.opening) this.cancelHiding = this.timers.after(shownForMs, () => this.hide())
  }
}
