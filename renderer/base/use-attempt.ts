import { failureText } from '../../lib/pure/text/message-of.ts'
import { LatestRun, Store, useOwnedStore, useStore } from './store/index.ts'

/** Its signal aborts when nobody waits for the outcome any more, as when the view has gone. */
type Work = (signal: AbortSignal) => Promise<unknown>

interface AttemptState {
  pending: boolean
  /** Why the last attempt failed. */
  error: string
}

export class Attempts extends Store<AttemptState> {
  private readonly runs = new LatestRun(this.signal)

  constructor(
    private readonly fallback: string,
    private readonly textOf: typeof failureText,
  ) {
    super({ pending: false, error: '' })
  }

  /** One piece of work at a time, so a double click counts once. */
  readonly attempt = async (work: Work): Promise<void> => {
    if (!this.state.pending) await this.choose(work)
  }

  /** For a choice among several things, which the next one may replace before it is done. */
  readonly choose = async (work: Work): Promise<void> => {
    this.set({ pending: true, error: '' })
    try {
      await this.runs.run(work, () => this.set({ pending: false }))
    } catch (failure) {
      this.set({ pending: false, error: this.textOf(failure, this.fallback) })
    }
  }

  readonly clearError = (): void => this.set({ error: '' })
}

/** `fallback` words a failure that has no message. */
export function useAttempt(
  fallback: string,
  textOf = failureText,
): AttemptState & Pick<Attempts, 'attempt' | 'choose' | 'clearError'> {
  const store = useOwnedStore(() => new Attempts(fallback, textOf))
  return { ...useStore(store), attempt: store.attempt, choose: store.choose, clearError: store.clearError }
}
