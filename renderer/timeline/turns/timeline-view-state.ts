/*
 * Keeps the open and closed parts of timelines and saves them to the desktop in the background.
 * `update` changes the shown flags at once and collects the patch per session. `schedule` waits a
 * moment for more, then `save` sends what has gathered. After each request `save` schedules itself
 * again, until nothing is left or it has failed too often.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, type CancelTimer, Store } from '../../base/index.ts'

type Flags = Record<string, boolean>

interface ViewState {
  /** By session id: what was opened or closed in this window. It lies over what the desktop has stored. */
  flags: Partial<Record<string, Flags>>
  errors: Partial<Record<string, string>>
}

/**
 * One per session, changed in place, because timers and running saves hold on to the same object.
 */
interface Saving {
  unsaved: Flags
  running: boolean
  failures: number
  cancelTimer?: CancelTimer
}

const gatherMs = 120
const retryMs = 1000
const slowMs = 30_000
/**
 * With the first attempt this makes three requests before the saving stops.
 */
const automaticRetries = 2

/** Remembers, for one account, which parts of each timeline are open. What is shown never waits for the save. */
export class TimelineViewState extends Store<ViewState> {
  private readonly savings = new Map<string, Saving>()

  constructor(
    private readonly desktop: Pick<DesktopApi, 'workbenchViewState'>,
    private readonly accountRevision: number,
  ) {
    super({ flags: {}, errors: {} })
  }

  protected override onStart(): void {
    // Sends at once what is still waiting for its delay.
    this.endWithView(() => {
      for (const [sessionId, saving] of this.savings) void this.save(sessionId, saving)
    })
  }

  update(sessionId: string, patch: Flags): void {
    const { flags } = this.state
    this.set({ flags: { ...flags, [sessionId]: { ...flags[sessionId], ...patch } } })
    const saving = this.savings.get(sessionId) ?? { unsaved: {}, running: false, failures: 0 }
    this.savings.set(sessionId, saving)
    Object.assign(saving.unsaved, patch)
    // A new toggle gives the session its full number of attempts again.
    saving.failures = 0
    this.schedule(sessionId, saving)
  }

  retry(sessionId: string): void {
    const saving = this.savings.get(sessionId)
    if (!saving) return
    saving.failures = 0
    void this.save(sessionId, saving)
  }

  private schedule(sessionId: string, saving: Saving): void {
    // Each call restarts the delay, so toggles less than 120 ms apart go out together.
    saving.cancelTimer?.()
    saving.cancelTimer = this.timers.after(saving.failures ? retryMs : gatherMs, () => this.save(sessionId, saving))
  }

  private async save(sessionId: string, saving: Saving): Promise<void> {
    const patch = saving.unsaved
    // One request at a time per session. The empty patch is what ends the chain after a successful
    // save.
    if (saving.running || Object.keys(patch).length === 0) return
    // A fresh object, so that toggles made during the request don't slip into the patch already
    // sent.
    saving.unsaved = {}
    saving.running = true
    // Only a notice: the request goes on, and its result replaces the text.
    const cancelWarning = this.timers.after(slowMs, () => this.setError(sessionId, '视图状态保存较慢，仍可继续操作。'))
    const request = { revision: this.accountRevision, sessionId, patch }
    const { ok } = await askDesktop(() => this.desktop.workbenchViewState(request))
    cancelWarning()
    saving.running = false
    saving.failures = ok ? 0 : saving.failures + 1
    // Newer toggles lie on top: a failed { a: true } with { a: false } set meanwhile leaves { a:
    // false }.
    if (!ok) saving.unsaved = { ...patch, ...saving.unsaved }
    this.setError(sessionId, ok ? undefined : '视图状态暂未保存，当前展开状态已保留。')
    // The patch stays in `unsaved` until `update` or `retry` resets the count.
    if (saving.failures > automaticRetries) return
    // Without a view no timer runs, and what was changed during this save isn't stored yet.
    if (this.ended) void this.save(sessionId, saving)
    else this.schedule(sessionId, saving)
  }

  private setError(sessionId: string, error: string | undefined): void {
    this.set({ errors: { ...this.state.errors, [sessionId]: error } })
  }
}
