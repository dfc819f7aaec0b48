/*
 * Follows one display switch in the app settings. A first read and later pushes both end in
 * `take`, which drops settings older than those already taken. A push also aborts the read, whose
 * answer could otherwise arrive late.
 */
import type { DesktopApi } from '../../common/bridge/index.ts'
import type { AppSettingsResult } from '../../common/settings/index.ts'
import { askDesktop } from './ask-desktop.ts'
import { LatestRun, Store, useOwnedStore, useStore } from './store/index.ts'

type SwitchName = 'showContextUsage' | 'showReasoning'

/** One of the user's switches that say what is shown. It is off until it is known. */
export class SettingsSwitch extends Store<{ shown: boolean }> {
  private readonly reads = new LatestRun(this.signal)
  private taken = { accountRevision: -1, revision: -1 }

  constructor(
    private readonly desktop: DesktopApi,
    private readonly name: SwitchName,
  ) {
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
      // The account revision is kept, so settings of an earlier account are still refused, while
      // those of the same account count again from revision 0.
      this.taken.revision = -1
      this.set({ shown: false })
    }
  }

  private take({ accountRevision, settings }: AppSettingsResult): void {
    // The account decides first, the settings revision only on a tie. With 2/7 taken, 3/1 gives -1
    // and is taken, while 2/6 gives 1 and is dropped.
    const age = this.taken.accountRevision - accountRevision || this.taken.revision - settings.revision
    if (age > 0) return
    this.taken = { accountRevision, revision: settings.revision }
    this.set({ shown: settings[this.name] })
  }
}

export function useSettingsSwitch(name: SwitchName): boolean {
  const store = useOwnedStore(() => new SettingsSwitch(window.desktop, name))
  return useStore(store, state => state.shown)
}
