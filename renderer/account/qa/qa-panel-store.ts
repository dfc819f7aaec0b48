/*
 * Keeps the QA run shown to the user current by polling the desktop, and sends the user's join and
 * inbox requests. Both routes hand their answers to `show`, which replaces the whole experience;
 * polled answers first take over the codes already on display. `isPolling` prevents overlapping
 * polls, while `busy` prevents overlapping actions and postpones polls. A separate one-second
 * timer removes expired codes.
 */
import {
  type EnabledQaExperience,
  type QaExperienceRequest,
  type QaExperienceState,
  unexpiredCodes,
} from '../../../common/account/index.ts'
import {
  askDesktop,
  type CancelTimer,
  type Navigate,
  onWindowEvent,
  raiseWindowEvent,
  Store,
} from '../../base/index.ts'

const pollIntervalMs = 3000
const soonMs = 1000

interface QaPanelState {
  /** Absent in a build without QA. */
  experience?: EnabledQaExperience
  handOverCode: string
  error?: string
  busy: boolean
}

export class QaPanelStore extends Store<QaPanelState> {
  private isPolling = false
  private cancelNextPoll?: CancelTimer
  private stopExpiring?: CancelTimer

  constructor(private readonly navigate: Navigate) {
    super({ handOverCode: '', busy: false })
  }

  protected override onStart(): void {
    const pollNow = () => void this.poll()
    // Besides prompting an early read, these events restart polling after it has stopped, for
    // instance after a refusal that is not `ACCOUNT_RESTORING`.
    this.endWithView(window.desktop.onAccountRestored(pollNow), onWindowEvent('online', pollNow))
    pollNow()
  }

  edit(handOverCode: string): void {
    this.set({ handOverCode })
  }

  async join(): Promise<void> {
    // A failed join returns here and leaves the hand-over code in the field for another try.
    if (!(await this.act({ kind: 'join', ticket: this.state.handOverCode }))) return
    this.set({ handOverCode: '' })
    raiseWindowEvent('vrd:account-changed')
    const run = this.state.experience?.run
    // A run with no accounts leads to registration and passes its id along. One with an account,
    // or an answer without a run, leads to the workspace.
    if (run?.accounts.length === 0) await this.navigate('/login?mode=register', { state: { qaRunId: run.id } })
    else await this.navigate('/workspace')
  }

  async readInbox(): Promise<void> {
    await this.act({ kind: 'inbox' })
  }

  /**
   * Resolves to false both when another action is running and when the request fails; only the
   * failure sets `error`.
   */
  private async act(request: QaExperienceRequest): Promise<boolean> {
    if (this.state.busy) return false
    this.set({ busy: true, error: undefined })
    const result = await askDesktop(() => window.desktop.qaExperience(request), '桌面服务暂时未响应，请重试。')
    if (result.ok) this.show(result.value)
    this.set({ busy: false, error: result.ok ? undefined : result.message })
    return result.ok
  }

  private async poll(): Promise<void> {
    if (this.isPolling) return
    // An event may call this while a timer is waiting. Cancelling that timer keeps a single chain
    // of polls instead of adding a second.
    this.cancelNextPoll?.()
    this.isPolling = true
    // During an action the state is not read, only tried again after a second. `readState` turns a
    // rejected request into a delay, so such a failure cannot leave `isPolling` set.
    const delayMs = this.state.busy ? soonMs : await this.readState()
    this.isPolling = false
    // No delay means that polling ends until an event starts it again.
    if (delayMs) this.cancelNextPoll = this.timers.after(delayMs, () => void this.poll())
  }

  /** Returns when to ask again, if ever. */
  private async readState(): Promise<number | undefined> {
    const result = await window.desktop.qaExperience({ kind: 'state' }).catch(() => undefined)
    if (!result) return pollIntervalMs
    if (!result.ok) return result.code === 'ACCOUNT_RESTORING' ? soonMs : undefined
    const { value } = result
    if (!value.enabled) return undefined
    const shown = this.state.experience
    // Two absent runs count as the same. A new id or a raised generation makes this false, and the
    // old codes are dropped with the next `show`.
    const isSameRun = value.run?.id === shown?.run?.id && value.run?.generation === shown?.run?.generation
    this.show({ ...value, codes: isSameRun ? shown?.codes : undefined })
    return pollIntervalMs
  }

  private show(experience: QaExperienceState): void {
    if (!experience.enabled) return
    this.set({ experience })
    // The timer starts with the first enabled answer, and `??=` keeps later answers from adding
    // more.
    this.stopExpiring ??= this.timers.every(soonMs, () => this.dropExpiredCodes())
  }

  private dropExpiredCodes(): void {
    const { experience } = this.state
    // Leaving early avoids a state update every second when there are no codes to expire.
    if (!experience?.codes?.length) return
    this.set({ experience: { ...experience, codes: unexpiredCodes(experience.codes, Date.now()) } })
  }
}
