/*
 * Keeps the Office component's status for the prompt and starts its installation. Pushed statuses
 * and the answer to the install request both write the same status field.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { type ComponentStatus, isBusyPhase } from '../../../common/components/index.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { followOfficeStatus } from './office-status.ts'

interface OfficePromptState {
  status?: ComponentStatus
  isAsking: boolean
  error: string
}

export class OfficePromptStore extends Store<OfficePromptState> {
  constructor(private readonly desktop: DesktopApi) {
    super({ isAsking: false, error: '' })
  }

  get isPreparing(): boolean {
    // The request counts as preparing too, which covers the time between the press and the first
    // busy status.
    return this.state.isAsking || isBusyPhase(this.state.status)
  }

  protected override onStart(): void {
    this.endWithView(followOfficeStatus(this.desktop, status => this.set({ status })))
  }

  async install(): Promise<void> {
    // Remembered as an object: a push stores another one, so the identity check below notices it.
    const before = this.state.status
    const action = before?.phase === 'error' ? 'retry' : 'install'
    this.set({ isAsking: true, error: '' })
    const answer = await askDesktop(() => this.desktop.officeComponent(action), '组件安装未能启动，请重试。')
    // A push that has come meanwhile is at least as new as the answer.
    if (answer.ok && this.state.status === before) this.set({ status: answer.value })
    // Lowered only after the status is set, so a busy answer leaves no moment in which the button
    // is enabled again.
    this.set({ isAsking: false, error: answer.ok ? '' : answer.message })
  }
}
