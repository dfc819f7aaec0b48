import { Store, useOwnedStore, useStore } from '../../base/index.ts'
import { collaborationErrorText } from '../service/failures.ts'

class DialogAction extends Store<{ running: boolean; error: string }> {
  constructor(private readonly fallback: string) {
    super({ running: false, error: '' })
  }

  readonly run = async (work: () => Promise<unknown>): Promise<void> => {
    if (this.state.running) return
    this.set({ running: true, error: '' })
    try {
      await work()
    } catch (failure) {
      this.set({ error: collaborationErrorText(failure, this.fallback) })
    }
    this.set({ running: false })
  }

  readonly clearError = (): void => this.set({ error: '' })
}

/** One request at a time. A failure is told in the service's words, else in those of `fallback`. */
export function useDialogAction(fallback: string) {
  const store = useOwnedStore(() => new DialogAction(fallback))
  return { ...useStore(store), run: store.run, clearError: store.clearError }
}
