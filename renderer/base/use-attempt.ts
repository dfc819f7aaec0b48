import { failureText } from '../../lib/pure/text/message-of.ts'
import { Store, useOwnedStore, useStore } from './store/index.ts'

interface AttemptState {
  pending: boolean
  /** Why the last attempt failed. */
  error: string
}

class Attempts extends Store<AttemptState> {
  constructor(private readonly fallback: string) {
    super({ pending: false, error: '' })
  }

  readonly attempt = async (work: () => Promise<unknown>): Promise<void> => {
    if (this.state.pending) return
    this.set({ pending: true, error: '' })
    try {
      await work()
    } catch (failure) {
      this.set({ error: failureText(failure, this.fallback) })
    }
    this.set({ pending: false })
  }
}

/** Runs one piece of work at a time, so a double click counts once. `fallback` words a failure that has no message. */
export function useAttempt(fallback: string): AttemptState & Pick<Attempts, 'attempt'> {
  const store = useOwnedStore(() => new Attempts(fallback))
  return { ...useStore(store), attempt: store.attempt }
}
