/*
 * Keeps the settings as the desktop last confirmed them, with the state of the save under way and
 * the last failure. Results come from reads, saves and pushes, and all three go through `accept`,
 * which drops those of another account and those that are older than the held one. Saves run one
 * at a time, since each has to name the revision that the one before it made.
 */
import type { BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import {
  type AppSettingsPatch,
  type AppSettingsRecord,
  type AppSettingsResult,
  defaultAppSettings,
} from '../../../common/settings/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

interface AppSettingsState {
  held?: AppSettingsResult
  saving: boolean
  /** With the change to send again, unless reading again is the remedy. */
  failure?: { message: string; patch?: AppSettingsPatch }
}

/**
 * Drawn in the locked form until the first answer. With 'manual' the row for the waiting time
 * stays away, so it doesn't appear and then vanish for an account that has no countdown.
 */
const beforeReading: AppSettingsRecord = {
  ...defaultAppSettings(),
  agentBrowserToolsEnabled: false,
  hitlWaitMode: 'manual',
}

/** None after a failed read: the defaults would pass for what is stored. */
export function shownSettings({ held, failure }: AppSettingsState): AppSettingsRecord | undefined {
  return held?.settings ?? (failure ? undefined : beforeReading)
}

/** The settings of one account revision. Each save names the state it was made on, so none overwrites another's. */
export class AppSettingsStore extends Store<AppSettingsState> {
  private readonly reads = new LatestRun(this.signal)
  private readonly saves = new LatestRun(this.signal)

  constructor(
    private readonly desktop: DesktopApi,
    private readonly accountRevision: number,
  ) {
    super({ saving: false })
  }

  protected override onStart(): void {
    void this.read()
    this.endWithView(this.desktop.onAppSettings(result => (result ? this.accept(result) : this.reset())))
  }

  async save(patch: AppSettingsPatch): Promise<void> {
    const { held, saving } = this.state
    // Without a held result there is no revision to name. A change that comes during a save is
    // dropped, not queued.
    if (!held || saving) return
    const update = { accountRevision: this.accountRevision, revision: held.settings.revision, patch }
    this.set({ saving: true, failure: undefined })
    await this.saves.run(
      () => askDesktop(() => this.desktop.appSettings(update), '设置未保存，请重试。'),
      answer => this.finishSave(patch, answer),
    )
  }

  retry(): Promise<void> {
    const patch = this.state.failure?.patch
    return patch ? this.save(patch) : this.read()
  }

  private read(): Promise<void> {
    return this.reads.run(
      () => askDesktop(() => this.desktop.appSettings(), '无法读取设置，请重试。'),
      answer => {
        if (answer.ok) this.accept(answer.value)
        this.set({ failure: answer.ok ? undefined : { message: answer.message } })
      },
    )
  }

  private async finishSave(patch: AppSettingsPatch, answer: BridgeResult<AppSettingsResult>): Promise<void> {
    if (answer.ok) {
      this.accept(answer.value)
    } else if (answer.code === 'SETTINGS_CONFLICT') {
      // No patch is kept, so that a retry reads instead of sending the refused change again. A
      // successful read clears this failure, and a failed one puts its own message in its place.
      this.set({ failure: { message: answer.message } })
      await this.read()
    } else if (answer.code !== 'CANCELLED') {
      this.set({ failure: { message: answer.message, patch } })
    }
    // Comes after the read that follows a conflict, so that no new save can start on the outdated
    // revision.
    this.set({ saving: false })
  }

  private accept(result: AppSettingsResult): void {
    // An equal revision is let through. With 3 held, a result at 3 or 4 replaces it and one at 2
    // is dropped.
    const isOlder = result.settings.revision < (this.state.held?.settings.revision ?? 0)
    if (result.accountRevision === this.accountRevision && !isOlder) this.set({ held: result })
  }

  /** The account is going: answers that are still on their way belong to it. */
  private reset(): void {
    // An aborted save never reaches `finishSave`, so `saving` has to be cleared here.
    this.reads.abort()
    this.saves.abort()
    this.set({ held: undefined, saving: false, failure: undefined })
  }
}
