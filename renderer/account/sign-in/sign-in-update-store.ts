/*
 * Turns the desktop's update state into a status text and a button label, and carries the button's
 * action back to the desktop. The store fills its state from a snapshot at the start, from pushes
 * and from the answers to its own calls, and a push outdates any answer still on its way.
 * `describeSignInUpdate` keeps no state, and `runUpdateAction` asks it too, so label and guard
 * agree on what counts as working.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { UpdateState } from '../../../common/updates/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

interface SignInUpdateState {
  update?: UpdateState
  calling: boolean
  error?: string
}

type Phase = UpdateState['phase'] | undefined

/**
 * `ready` is in neither list: nothing is running, yet the user still has to confirm.
 */
const workingPhases: Phase[] = ['checking', 'downloading', 'installing']
const settledPhases: Phase[] = ['available', 'error', 'no-release', 'current']

export function describeSignInUpdate({ update, calling, error }: SignInUpdateState) {
  const working = calling || workingPhases.includes(update?.phase)
  // An error settles any phase. With `ready` and an error, the error is the text and the download
  // page is offered, but the button still installs.
  const settled = Boolean(error) || settledPhases.includes(update?.phase)
  return {
    working,
    statusText: error || statusText(update, settled),
    actionLabel: working ? workingLabel(update) : actionLabel(update, settled),
    offersDownloadPage: settled && !working,
  }
}

function statusText(update: UpdateState | undefined, settled: boolean): string {
  if (update?.phase === 'ready') {
    return `${update.channel === 'stable' ? '稳定版' : '新版'} ${update.version} 已下载，确认后安装并重启。`
  }
  if (update && settled) return update.message
  return update?.phase === 'downloading' ? '正在下载新版，下载完成后由你确认安装。' : '下载完成后，由你确认是否更新。'
}

function workingLabel(update: UpdateState | undefined): string {
  if (update?.phase === 'downloading') return '正在下载…'
  return update?.phase === 'installing' ? '正在更新…' : '正在准备…'
}

function actionLabel(update: UpdateState | undefined, settled: boolean): string {
  if (update?.phase === 'ready') return update.channel === 'stable' ? '安装稳定版' : '确认更新'
  return settled ? '重新下载' : '下载新版'
}

/** Fetches and installs a new version for someone whom the service won't let sign in with this one. */
export class SignInUpdateStore extends Store<SignInUpdateState> {
  /** The state that a call returns counts only if no push or other call came while it was on its way. */
  private readonly calls = new LatestRun(this.signal)

  constructor(private readonly desktop: DesktopApi) {
    super({ calling: false })
  }

  protected override onStart(): void {
    // A failed snapshot is ignored, so `update` stays undefined until a push or the user's own
    // call fills it.
    void this.calls.run(
      () => askDesktop(this.desktop.snapshot),
      snapshot => snapshot.ok && this.set({ update: snapshot.value.update }),
    )
    this.endWithView(
      this.desktop.onUpdate(update => {
        this.calls.abort()
        this.set({ update })
      }),
    )
  }

  async runUpdateAction(): Promise<void> {
    if (describeSignInUpdate(this.state).working) return
    // Set before the first await, so a second click meets the guard above.
    this.set({ calling: true, error: undefined })
    await this.calls.run(
      () => this.installOrCheck(),
      update => update && this.set({ update }),
    )
    // Outside the callback, which is skipped when a push has outdated the answer. In there, the
    // button could stay busy.
    this.set({ calling: false })
  }

  async openDownloadPage(): Promise<void> {
    const answer = await askDesktop(this.desktop.openDownloadPage, '无法打开下载页面，请稍后重试。')
    if (!answer.ok) this.set({ error: answer.message })
  }

  /** A failure shows whatever was pushed meanwhile. */
  private async installOrCheck(): Promise<UpdateState | undefined> {
    // The one button installs only what is downloaded. From any other phase, or none, it checks
    // for updates.
    const ready = this.state.update?.phase === 'ready'
    const answer = await askDesktop(
      () => (ready ? this.desktop.installUpdate() : this.desktop.checkUpdates()),
      '更新操作未完成，请重试。',
    )
    if (answer.ok) return answer.value
    this.set({ error: answer.message })
    return undefined
  }
}
