/*
 * Copies text through the desktop and keeps the outcome for a button to show. Each copy first goes
 * back to idle, then records success or the failure's message, and may set a timer that clears it
 * again.
 */
import { askDesktop } from './ask-desktop.ts'
import { LatestRun, Store, useOwnedStore, useStore } from './store/index.ts'

/** How long the outcome is shown. Without it, until the next copy. */
interface CopyOptions {
  copiedMs?: number
  failedMs?: number
}

interface CopyState {
  copied: boolean
  /** Why the last copy failed. */
  failure: string | undefined
}

const idle: CopyState = { copied: false, failure: undefined }

class CopyStore extends Store<CopyState> {
  private readonly copies = new LatestRun(this.signal)
  private cancelReset?: () => void

  constructor(private readonly options: CopyOptions) {
    super(idle)
  }

  readonly copy = (text: string): void => {
    // Starting from idle lets the outcome below set one field and leave the other empty.
    this.reset()
    void this.copies.run(
      () => askDesktop(() => window.desktop.copyText(text)),
      result => {
        this.set(result.ok ? { copied: true } : { failure: result.message })
        const shownMs = result.ok ? this.options.copiedMs : this.options.failedMs
        // With no time given, or zero, the outcome stays until the next copy or `reset`.
        if (shownMs) this.cancelReset = this.timers.after(shownMs, this.reset)
      },
    )
  }

  readonly reset = (): void => {
    this.copies.abort()
    // With `copiedMs` at 2000, a second copy after 1500 ms would otherwise lose its outcome to the
    // first one's timer only 500 ms later.
    this.cancelReset?.()
    this.set(idle)
  }
}

/** For a copy button that tells how it went. */
export function useCopy(options: CopyOptions = {}): CopyState & Pick<CopyStore, 'copy' | 'reset'> {
  const store = useOwnedStore(() => new CopyStore(options))
  return { ...useStore(store), copy: store.copy, reset: store.reset }
}
