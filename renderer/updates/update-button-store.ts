/*
 * Holds what the sidebar's update button knows beyond the updater's own state, and words the
 * button from both. `follow` must be given each new update, since `press` acts on the last one and
 * does nothing before the first. The describing functions are pure, so they can run in any render.
 */
import type { DesktopApi } from '../../common/bridge/index.ts'
import { hasFoundUpdate, isUpdaterBusy, type UpdateState } from '../../common/updates/index.ts'
import { clamp } from '../../lib/pure/clamp.ts'
import { askDesktop, Store } from '../base/index.ts'

export interface UpdateButtonState {
  /** Its own request is on its way. */
  running: boolean
  /**
   * Empty when there is none.
   */
  error: string
  /** Keeps the button in its place while a release that was found is looked up again, or has failed. */
  foundVersion?: string
}

/** Returns nothing while there is no update to speak of. */
export function describeUpdateButton(update: UpdateState, own: UpdateButtonState) {
  const { phase } = update
  const isRemembered = own.foundVersion !== undefined && (phase === 'error' || phase === 'checking')
  if (!hasFoundUpdate(update) && phase !== 'installing' && !isRemembered) return undefined
  // Missing progress counts as 0, 99.6 is rounded to 100, and anything outside the range is cut to
  // it.
  const percent = clamp(Math.round(update.progress ?? 0), 0, 100)
  const label = labelOf(update, own, percent)
  return {
    label,
    percent,
    tooltip: own.error || tooltipOf(update, own, label),
    busy: own.running || isUpdaterBusy(update),
  }
}

/**
 * The order decides: downloading and installing are named even while an own request is running,
 * and a running request hides the `ready` wording.
 */
function labelOf({ phase, channel }: UpdateState, { running }: UpdateButtonState, percent: number): string {
  if (phase === 'downloading') return `正在下载 ${percent}%`
  if (phase === 'installing') return '正在更新'
  if (running || phase === 'checking') return '正在准备'
  if (phase === 'ready') return channel === 'stable' ? '安装稳定版' : '更新并重启'
  return '下载新版'
}

function tooltipOf(update: UpdateState, { foundVersion }: UpdateButtonState, label: string): string {
  // The remembered version steps in only where the update has none, as while checking again after
  // 2.0.0 was found.
  const { phase, channel, message, version = foundVersion } = update
  if (phase === 'error') return message
  if (phase === 'ready') return `${channel === 'stable' ? '稳定版' : '新版'} ${version} 已下载，点击确认安装并重启`
  if (phase === 'downloading') return `${label}，下载完成后由你确认更新`
  return `下载新版 ${version}`
}

export class UpdateButtonStore extends Store<UpdateButtonState> {
  private update: UpdateState | undefined

  constructor(private readonly desktop: DesktopApi) {
    super({ running: false, error: '' })
  }

  follow(update: UpdateState): void {
    const { phase, version } = update
    // Compares with the previous update, so `this.update` is replaced last. A change in progress
    // alone keeps the error on screen.
    if (phase !== this.update?.phase || version !== this.update.version) this.set({ error: '' })
    if (hasFoundUpdate(update) && version) this.set({ foundVersion: version })
    // These phases say there is nothing to install, so a later error mustn't bring the button
    // back.
    if (phase === 'current' || phase === 'no-release') this.set({ foundVersion: undefined })
    this.update = update
  }

  async press(): Promise<void> {
    const { update, desktop } = this
    // `running` is set below before the first `await`, which is why a double click can't send two
    // requests.
    if (!update || this.state.running || isUpdaterBusy(update)) return
    this.set({ running: true, error: '' })
    // Uses the update as it was when pressed, even if another one is followed meanwhile. After an
    // error this looks for updates again.
    const request = () => (update.phase === 'ready' ? desktop.installUpdate() : desktop.checkUpdates())
    const answer = await askDesktop(request, '更新操作未完成，请重试。')
    this.set({ running: false, error: answer.ok ? '' : answer.message })
  }
}
