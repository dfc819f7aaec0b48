import { Store } from '../../base/index.ts'
import { failedActionText } from '../service/failures.ts'

const statusMs = 3200
const toastMs = 1320

interface FeedbackState {
  error: string
  status: string
  copies: number
  /** How many actions wait for the service. */
  running: number
}

/** How the user's last action in a conversation went. */
export class ActionFeedback extends Store<FeedbackState> {
  private cancelStatus: (() => void) | undefined
  private cancelToast: (() => void) | undefined

  constructor() {
    super({ error: '', status: '', copies: 0, running: 0 })
  }

  /** The empty text clears it. */
  readonly showError = (error: string): void => this.set({ error })

  /** In the service's words, else in those of `fallback`. */
  showFailure(error: unknown, fallback: string): void {
    this.showError(failedActionText(error, fallback))
  }

  showStatus(status: string): void {
    this.cancelStatus?.()
    this.set({ status })
    this.cancelStatus = this.timers.after(statusMs, () => this.set({ status: '' }))
  }

  /** `copies` counts up so that each one starts the toast anew. */
  showCopied(): void {
    this.cancelToast?.()
    this.set({ copies: this.state.copies + 1 })
    this.cancelToast = this.timers.after(toastMs, () => this.set({ copies: 0 }))
  }

  async attempt(fallback: string, action: () => Promise<unknown>): Promise<void> {
    this.set({ error: '', running: this.state.running + 1 })
    await action().catch(error => this.showFailure(error, fallback))
    this.set({ running: this.state.running - 1 })
  }
}
