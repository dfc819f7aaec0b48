import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { AppSettingsResult } from '../../../common/settings/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, Store } from '../../base/index.ts'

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
  private taken = { accountRevision: -1, revision: -1 }

  constructor(private readonly desktop: DesktopApi) {
    super({ shown: false })
  }

  override start(): Unsubscribe {
    let pushed = false
    void askDesktop(() => this.desktop.appSettings()).then(answer => answer.ok && !pushed && this.take(answer.value))
    return this.desktop.onAppSettings(result => {
      pushed = true
      if (result) return this.take(result)
      this.taken.revision = -1
      this.set({ shown: false })
    })
  }

  private take({ accountRevision, settings }: AppSettingsResult): void {
    const age = this.taken.accountRevision - accountRevision || this.taken.revision - settings.revision
    if (age > 0) return
    this.taken = { accountRevision, revision: settings.revision }
    this.set({ shown: settings.showContextUsage })
  }
}
