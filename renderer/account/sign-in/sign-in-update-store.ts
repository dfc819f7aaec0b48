import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { UpdateState } from '../../../common/updates/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, Store } from '../../base/index.ts'

interface SignInUpdateState {
  update?: UpdateState
  calling: boolean
  error?: string
}

type Phase = UpdateState['phase'] | undefined

const workingPhases: Phase[] = ['checking', 'downloading', 'installing']
const settledPhases: Phase[] = ['available', 'error', 'no-release', 'current']

export function describeSignInUpdate({ update, calling, error }: SignInUpdateState) {
  const working = calling || workingPhases.includes(update?.phase)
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
  /** Grows with every push and action. An answer counts only if nothing newer happened while it was on its way. */
  private news = 0

  constructor(private readonly desktop: DesktopApi) {
    super({ calling: false })
  }

  override start(): Unsubscribe {
    void this.readFirstState()
    return this.desktop.onUpdate(update => {
      this.news++
      this.set({ update })
    })
  }

  async runUpdateAction(): Promise<void> {
    if (describeSignInUpdate(this.state).working) return
    const news = ++this.news
    const ready = this.state.update?.phase === 'ready'
    this.set({ calling: true, error: undefined })
    const answer = await askDesktop(
      () => (ready ? this.desktop.installUpdate() : this.desktop.checkUpdates()),
      '更新操作未完成，请重试。',
    )
    if (!answer.ok) this.set({ error: answer.message })
    else if (news === this.news) this.set({ update: answer.value })
    this.set({ calling: false })
  }

  async openDownloadPage(): Promise<void> {
    const answer = await askDesktop(this.desktop.openDownloadPage, '无法打开下载页面，请稍后重试。')
    if (!answer.ok) this.set({ error: answer.message })
  }

  private async readFirstState(): Promise<void> {
    const snapshot = await askDesktop(this.desktop.snapshot)
    if (snapshot.ok && this.news === 0) this.set({ update: snapshot.value.update })
  }
}
