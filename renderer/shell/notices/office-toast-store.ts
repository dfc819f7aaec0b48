/*
 * Decides when a toast about the Office component is shown. The first status comes from a request
 * and later ones from pushed events; both pass through `follow`, which also decides whether a
 * closed toast may come back.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

interface OfficeToastState {
  status?: ComponentStatus
  closed: boolean
  retryError: string
}

function isAtWork(status: ComponentStatus | undefined): boolean {
  return status?.phase === 'downloading' || status?.phase === 'installing' || status?.phase === 'checking'
}

/** Follows the Office component. Closed during its work, the toast stays closed until that fails or begins anew. */
export class OfficeToastStore extends Store<OfficeToastState> {
  private readonly reads = new LatestRun(this.signal)

  constructor(private readonly desktop: DesktopApi) {
    super({ closed: false, retryError: '' })
  }

  get shown(): boolean {
    const { status, closed } = this.state
    return !closed && (isAtWork(status) || status?.phase === 'error')
  }

  protected override onStart(): void {
    void this.reads.run(
      () => askDesktop(() => this.desktop.officeComponent('status')),
      answer => answer.ok && this.follow(answer.value),
    )
    this.endWithView(
      this.desktop.onOfficeComponent(status => {
        // A pushed status is newer than the first read, whose late answer would otherwise
        // overwrite it.
        this.reads.abort()
        this.follow(status)
      }),
    )
  }

  /**
   * The status in the answer isn't used here; just a failed request leaves a text.
   */
  async retry(): Promise<void> {
    const answer = await askDesktop(() => this.desktop.officeComponent('retry'), '无法重试，请稍后再试。')
    this.set({ retryError: answer.ok ? '' : answer.message })
  }

  close(): void {
    this.set({ closed: true })
  }

  private follow(status: ComponentStatus): void {
    const before = this.state.status
    // Going from checking to downloading is one piece of work, so a closed toast stays closed;
    // going from an error to downloading opens it again.
    const downloadBegan = status.phase === 'downloading' && !isAtWork(before)
    // Success clears `closed` too, but `shown` still hides the toast, as that phase is neither
    // work nor an error.
    const workEnded = status.phase !== before?.phase && !isAtWork(status)
    this.set(downloadBegan || workEnded ? { status, closed: false, retryError: '' } : { status })
  }
}
