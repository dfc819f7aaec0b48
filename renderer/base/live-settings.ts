/*
 * Keeps one copy of the settings from two sources: a read made at the start and the pushes that
 * follow. Both end in `take`, which drops what is older than the copy it has. The hooks below each
 * pick a single field from such a store.
 */
import type { DesktopApi } from '../../common/bridge/index.ts'
import {
  type AgentEffort,
  type AppSettingsRecord,
  type AppSettingsResult,
  normalizeAgentEffort,
} from '../../common/settings/index.ts'
import { askDesktop } from './ask-desktop.ts'
import { LatestRun, Store, useOwnedStore, useStore } from './store/index.ts'

/** The user's settings as they are now, for views that only read them. */
export class LiveSettings extends Store<{ settings?: AppSettingsRecord }> {
  private readonly reads = new LatestRun(this.signal)
  private taken = { accountRevision: -1, revision: -1 }

  constructor(private readonly desktop: DesktopApi) {
    super({})
  }

  protected override onStart(): void {
    void this.reads.run(
      () => askDesktop(() => this.desktop.appSettings()),
      answer => answer.ok && this.take(answer.value),
    )
    this.endWithView(this.desktop.onAppSettings(result => this.follow(result)))
  }

  private follow(pushed: AppSettingsResult | null): void {
    // This comes before the null check because a late answer could otherwise bring back settings
    // that a reset has just removed.
    this.reads.abort()
    if (pushed) {
      this.take(pushed)
    } else {
      // The account revision stays, so after 2 and 5 a reset lets 2 and 0 in, but still not
      // account revision 1.
      this.taken.revision = -1
      this.set({ settings: undefined })
    }
  }

  private take({ accountRevision, settings }: AppSettingsResult): void {
    // The settings revision counts only when the account revisions are equal: holding 2 and 0, a
    // push of 1 and 9 gives 1 and is dropped.
    const age = this.taken.accountRevision - accountRevision || this.taken.revision - settings.revision
    if (age > 0) return
    this.taken = { accountRevision, revision: settings.revision }
    this.set({ settings })
  }
}

function useSetting<Name extends keyof AppSettingsRecord>(name: Name): AppSettingsRecord[Name] | undefined {
  const store = useOwnedStore(() => new LiveSettings(window.desktop))
  return useStore(store, ({ settings }) => settings?.[name])
}

/** One of the switches that say what is shown. It is off until it is known. */
export function useSettingsSwitch(name: 'showContextUsage' | 'showReasoning'): boolean {
  return useSetting(name) ?? false
}

export function useDefaultEffort(): AgentEffort {
  return normalizeAgentEffort(useSetting('defaultAgentEffort'))
}
