import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ComponentStatus } from '../../../common/components/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, Store } from '../../base/index.ts'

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
  constructor(private readonly desktop: DesktopApi) {
    super({ closed: false, retryError: '' })
  }

  get shown(): boolean {
    const { status, closed } = this.state
    return !closed && (isAtWork(status) || status?.phase === 'error')
  }

  override start(): Unsubscribe {
    void this.readStatus()
    return this.desktop.onOfficeComponent(status => this.follow(status))
  }

  async retry(): Promise<void> {
    const answer = await askDesktop(() => this.desktop.officeComponent('retry'), '无法重试，请稍后再试。')
    this.set({ retryError: answer.ok ? '' : answer.message })
  }

  close(): void {
    this.set({ closed: true })
  }

  private async readStatus(): Promise<void> {
    const answer = await askDesktop(() => this.desktop.officeComponent('status'))
    if (answer.ok && !this.state.status) this.follow(answer.value)
  }

  private follow(status: ComponentStatus): void {
    const before = this.state.status
    const downloadBegan = status.phase === 'downloading' && !isAtWork(before)
    const workEnded = status.phase !== before?.phase && !isAtWork(status)
    this.set(downloadBegan || workEnded ? { status, closed: false, retryError: '' } : { status })
  }
}
