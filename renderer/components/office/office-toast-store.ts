/*
 * Decides when the Office toast is visible, from the component's phases and the user's closing.
 * Statuses arrive through one private method, which compares each with the one before it.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { type ComponentStatus, isBusyPhase } from '../../../common/components/index.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { followOfficeStatus } from './office-status.ts'

interface OfficeToastState {
  status?: ComponentStatus
  closed: boolean
  retryError: string
}

/** Follows the Office component. Closed during its work, the toast stays closed until that fails or begins anew. */
export class OfficeToastStore extends Store<OfficeToastState> {
  constructor(private readonly desktop: DesktopApi) {
    super({ closed: false, retryError: '' })
  }

  get shown(): boolean {
    const { status, closed } = this.state
    return !closed && (isBusyPhase(status) || status?.phase === 'error')
  }

  protected override onStart(): void {
    this.endWithView(followOfficeStatus(this.desktop, status => this.follow(status)))
  }

  async retry(): Promise<void> {
    const answer = await askDesktop(() => this.desktop.officeComponent('retry'), '无法重试，请稍后再试。')
    // Only the request's own failure is noted here; the new phase comes as a push.
    this.set({ retryError: answer.ok ? '' : answer.message })
  }

  close(): void {
    this.set({ closed: true })
  }

  private follow(status: ComponentStatus): void {
    const before = this.state.status
    // A download after a busy phase continues the same work and leaves a closed toast closed. From
    // "checking" to "downloading" nothing reopens; from "error" to "downloading" it does.
    const downloadBegan = status.phase === 'downloading' && !isBusyPhase(before)
    // Also true for "ready", which resets the closing although the toast does not show in that
    // phase.
    const workEnded = status.phase !== before?.phase && !isBusyPhase(status)
    this.set(downloadBegan || workEnded ? { status, closed: false, retryError: '' } : { status })
  }
}
