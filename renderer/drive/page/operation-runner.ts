import { failureText } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'

type BusyKind = 'mutation' | 'upload' | 'download' | 'reference' | 'move' | 'load-more'

interface OperationState {
  busyKind?: BusyKind
  /** The page's one error text, for operations and for the listing alike. */
  error: string
}

/** Runs the user's operations one at a time. One that comes meanwhile is ignored, so a double click counts once. */
export class OperationRunner extends Store<OperationState> {
  constructor() {
    super({ error: '' })
  }

  get busy(): boolean {
    return this.state.busyKind !== undefined
  }

  async runDriveOperation(operation: () => Promise<unknown>, busyKind: BusyKind = 'mutation'): Promise<void> {
    if (this.busy) return
    this.set({ busyKind, error: '' })
    try {
      await operation()
    } catch (error) {
      this.showError(failureText(error, '操作未完成'))
    }
    this.set({ busyKind: undefined })
  }

  showError(error: string): void {
    this.set({ error })
  }
}
