import { failureText } from '../../lib/pure/text/message-of.ts'
import { Store, useOwnedStore, useStore } from './store/index.ts'

interface AttemptState {
  pending: boolean
  /** Why the last attempt failed. */
  error: string
}

class Attempts extends Store<AttemptState> {
  constructor(
    private readonly fallback: string,
    private readonly textOf: typeof failureText,
  ) {
    super({ pending: false, error: '' })
  }

  readonly attempt = async (work: () => Promise<unknown>): Promise<void> => {
    if (this.state.pending) return
    this.set({ pending: true, error: '' })
    try {
      await work()
    } catch (failure) {
      this.set({ error: this.textOf(failure, this.fallback) })
    }
    this.set({ pending: false })
  }

  readonly clearError = (): void => this.set({ error: '' })
}

/** Runs one piece of work at a time, so a double click counts once. `fallback` words a failure that has no message. */
export function useAttempt(
  fallback: string,
  textOf = failureText,
): AttemptState & Pick<Attempts, 'attempt' | 'clearError'> {
  const store = useOwnedStore(() => new Attempts(fallback, textOf))
  return { ...useStore(store), attempt: store.attempt, clearError: store.clearError }
}
