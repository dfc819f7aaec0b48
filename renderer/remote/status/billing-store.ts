import { refusalStatus, Store } from '../../base/index.ts'
import { type CloudBillingSnapshot, CloudComputerClient } from '../client/index.ts'

const pollMs = 10_000

/** How long the quota lasts, and why a computer was stopped. */
export class BillingStore extends Store<{ value?: CloudBillingSnapshot; hasFailed: boolean }> {
  constructor(private readonly revision: number) {
    super({ hasFailed: false })
  }

  protected override onStart(): void {
    void this.poll()
  }

  private async poll(): Promise<void> {
    try {
      const value = await new CloudComputerClient(this.revision, this.signal).billing()
      this.set({ value, hasFailed: false })
    } catch (failure) {
      // These two are what a service without billing answers.
      if (![404, 503].includes(refusalStatus(failure))) this.set({ hasFailed: true })
    }
    this.timers.after(pollMs, () => void this.poll())
  }
}
