import { refusalStatus, Store } from '../../base/index.ts'
import { type CloudBillingSnapshot, CloudComputerClient, cloudErrorText } from '../client/index.ts'

interface CloudUsageState {
  billing?: CloudBillingSnapshot
  saving: boolean
  error: string
}

const pollMs = { visible: 10_000, hidden: 60_000 }
/** A service that has no cloud computers, or is down. */
const silentStatuses = [404, 503]

/** Whether one account revision's cloud computers may run an hour on credit. */
export class CloudUsageStore extends Store<CloudUsageState> {
  private readonly reader: CloudComputerClient
  /** Leaving the page doesn't call a save off. */
  private readonly writer: CloudComputerClient
  /** A read that began before a save knows nothing of it. */
  private saveCount = 0
  private isReading = false
  private cancelPoll: (() => void) | undefined

  constructor(revision: number) {
    super({ saving: false, error: '' })
    this.reader = new CloudComputerClient(revision, this.signal)
    this.writer = new CloudComputerClient(revision)
  }

  protected override onStart(): void {
    document.addEventListener('visibilitychange', () => !document.hidden && this.poll(), { signal: this.signal })
    void this.poll()
  }

  async allowAdvance(allow_advance: boolean): Promise<void> {
    const { billing, saving } = this.state
    if (!billing || saving) return
    this.saveCount++
    this.set({ saving: true, error: '', billing: { ...billing, allow_advance } })
    try {
      this.set({ billing: await this.writer.billingPreferences({ revision: billing.revision, allow_advance }) })
    } catch (error) {
      this.set({ billing, error: cloudErrorText(error) })
      // The save may have arrived after all, or lost against another. Its own failure is the one to show.
      this.set({ billing: await this.reader.billing().catch(() => billing) })
    }
    this.set({ saving: false })
  }

  private async poll(): Promise<void> {
    if (this.isReading) return
    this.cancelPoll?.()
    this.isReading = true
    if (!this.state.saving) await this.read()
    this.isReading = false
    this.cancelPoll = this.timers.after(document.hidden ? pollMs.hidden : pollMs.visible, () => this.poll())
  }

  private async read(): Promise<void> {
    const { saveCount } = this
    const outcome = await this.reader.billing().then(
      billing => ({ billing, error: '' }),
      error => (silentStatuses.includes(refusalStatus(error)) ? {} : { error: cloudErrorText(error) }),
    )
    if (saveCount === this.saveCount) this.set(outcome)
  }
}
