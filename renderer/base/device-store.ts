/*
 * Keeps the state of this device as the desktop reports it and sends changes to it. A request's
 * answer only sets the result text; the state itself arrives through `accept`, from pushes and the
 * first query.
 */
import type { DesktopApi } from '../../common/bridge/index.ts'
import type { DeviceRequest, DeviceState } from '../../common/remote/index.ts'
import { askDesktop } from './ask-desktop.ts'
import { Store, useOwnedStore, useStore } from './store/index.ts'

interface DeviceStoreState {
  /** None until the first answer. */
  device?: DeviceState
  saving: boolean
  /** How the last request ended. */
  result?: { text: string; failed: boolean }
}

/** This computer's name and whether the phone may use it. Every change comes back as a push. */
export class DeviceStore extends Store<DeviceStoreState> {
  constructor(private readonly desktop: DesktopApi) {
    super({ saving: false })
  }

  protected override onStart(): void {
    // Subscribed before the query, so no change can fall between the two.
    this.endWithView(this.desktop.onDeviceState(device => this.accept(device)))
    void askDesktop(() => this.desktop.device()).then(answer => answer.ok && this.accept(answer.value))
  }

  async send(request: DeviceRequest): Promise<void> {
    // A request made while another is being saved is dropped, not queued.
    if (this.state.saving) return
    this.set({ saving: true, result: undefined })
    const answer = await askDesktop(() => this.desktop.device(request), '暂时无法保存，请重试。')
    const done = request.kind === 'rename' ? '本机标识已保存' : '设置已更新'
    this.set({ saving: false, result: { text: answer.ok ? done : answer.message, failed: !answer.ok } })
  }

  private accept(device: DeviceState): void {
    // With revision 5 held, a late answer with 4 is ignored. An equal revision passes, so changes
    // outside the identity still arrive.
    if (device.identity.revision >= (this.state.device?.identity.revision ?? 0)) this.set({ device })
  }
}

export function useDeviceState(): DeviceState | undefined {
  const store = useOwnedStore(() => new DeviceStore(window.desktop))
  return useStore(store, ({ device }) => device)
}
