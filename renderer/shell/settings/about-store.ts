import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ThirdPartyNotice } from '../../../common/runtime-status.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, Store } from '../../base/index.ts'

/** These speak of the agent runtime, which is no third party. */
const ownDocuments = ['runtime-license', 'runtime-notice', 'modifications']

interface AboutState {
  runtimeVersion?: string
  documents?: ThirdPartyNotice[]
  error: string
}

export class AboutStore extends Store<AboutState> {
  constructor(private readonly desktop: DesktopApi) {
    super({ error: '' })
  }

  override start(): Unsubscribe {
    void askDesktop(this.desktop.snapshot).then(answer => {
      if (answer.ok) this.set({ runtimeVersion: answer.value.runtime.version })
    })
    return () => {}
  }

  async readNotices(): Promise<void> {
    this.set({ error: '' })
    const answer = await askDesktop(this.desktop.thirdPartyNotices, '暂时无法读取开源声明，请稍后重试。')
    if (answer.ok) this.set({ documents: answer.value.filter(({ id }) => !ownDocuments.includes(id)) })
    else this.set({ error: answer.message })
  }
}
