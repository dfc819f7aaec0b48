import type { DesktopNotice } from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, endAll, Store } from '../../base/index.ts'

const shownForMs = 7_000

interface DesktopNoticeState {
  notice?: DesktopNotice
  error: string
  opening: boolean
}

/** The newest message notice of one account revision, until it is opened, closed or old. */
export class DesktopNoticeStore extends Store<DesktopNoticeState> {
  private hideTimer?: ReturnType<typeof setTimeout>

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ error: '', opening: false })
  }

  override start(): Unsubscribe {
    return endAll(
      this.desktop.onDesktopNotice(notice =>
        this.show({ notice: notice?.revision === this.revision ? notice : undefined, error: '' }),
      ),
      () => this.hide(),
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
    clearTimeout(this.hideTimer)
    if (this.state.notice && !this.state.opening) this.hideTimer = setTimeout(() => this.hide(), shownForMs)
  }
}
