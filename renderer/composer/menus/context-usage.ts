import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { AppSettingsResult } from '../../../common/settings/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

/** In tokens. */
export interface ContextUsage {
  used: number
  window: number
  stale?: boolean
}

export function contextUsagePercent(usage: ContextUsage | undefined, stale = false) {
  if (!usage) return undefined
  const { used, window } = usage
  if (!Number.isSafeInteger(used) || used < 0 || !Number.isSafeInteger(window) || window <= 0) return undefined
  return {
    used,
    window,
    percent: Math.min(100, Math.round((used / window) * 100)),
    stale: stale || usage.stale === true,
  }
}

/** Whether the user wants to see the ring. */
export class ContextRingSetting extends Store<{ shown: boolean }> {
  private readonly reads = new LatestRun(this.signal)
  private taken = { accountRevision: -1, revision: -1 }

  constructor(private readonly desktop: DesktopApi) {
    super({ shown: false })
  }

  protected override onStart(): void {
    void this.reads.run(
      () => askDesktop(() => this.desktop.appSettings()),
      answer => answer.ok && this.take(answer.value),
    )
    this.endWithView(this.desktop.onAppSettings(result => this.follow(result)))
  }

  private follow(pushed: AppSettingsResult | null): void {
    this.reads.abort()
    if (pushed) {
      this.take(pushed)
    } else {
      this.taken.revision = -1
      this.set({ shown: false })
    }
  }

  private take({ accountRevision, settings }: AppSettingsResult): void {
    const age = this.taken.accountRevision - accountRevision || this.taken.revision - settings.revision
    if (age > 0) return
    this.taken = { accountRevision, revision: settings.revision }
    this.set({ shown: settings.showContextUsage })
  }
}
