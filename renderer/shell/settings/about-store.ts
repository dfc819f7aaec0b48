/*
 * Holds what the about page shows: the runtime's version, read once at the start, and the
 * third-party notices, read on demand. Failures differ: a failed read of the notices leaves a
 * message in `error`, while a failed read of the version leaves it undefined, for which the page
 * has its own text.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ThirdPartyNotice } from '../../../common/runtime-status.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

/** These speak of the agent runtime, which is no third party. */
const ownDocuments = ['runtime-license', 'runtime-notice', 'modifications']

interface AboutState {
  runtimeVersion?: string
  documents?: ThirdPartyNotice[]
  error: string
}

export class AboutStore extends Store<AboutState> {
  private readonly noticeReads = new LatestRun(this.signal)

  constructor(private readonly desktop: DesktopApi) {
    super({ error: '' })
  }

  protected override onStart(): void {
    void this.readRuntimeVersion()
  }

  /**
   * Clears the old error first, so that a new try doesn't start under the message of the last one.
   */
  readNotices(): Promise<void> {
    this.set({ error: '' })
    return this.noticeReads.run(
      () => askDesktop(this.desktop.thirdPartyNotices, '暂时无法读取开源声明，请稍后重试。'),
      answer => {
        if (answer.ok) this.set({ documents: answer.value.filter(({ id }) => !ownDocuments.includes(id)) })
        else this.set({ error: answer.message })
      },
    )
  }

  private async readRuntimeVersion(): Promise<void> {
    const answer = await askDesktop(this.desktop.snapshot)
    if (answer.ok) this.set({ runtimeVersion: answer.value.runtime.version })
  }
}
