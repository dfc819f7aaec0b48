import { Store } from '../../base/index.ts'
import type { ViewRequest } from '../workbench/request-classes.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'

interface HistoryState {
  loading: boolean
  /** A message that wasn't loaded when it was asked for. The list goes there once it has drawn it. */
  pendingJump: { sessionId: string; id: string } | null
}

/** Loads the older part of the open conversation. */
export class HistoryPaging extends Store<HistoryState> {
  constructor(private readonly workbench: WorkbenchStore) {
    super({ loading: false, pendingJump: null })
  }

  protected override onStart(): void {
    this.endWithView(
      this.workbench.subscribe(() => {
        if (this.state.pendingJump?.sessionId !== this.workbench.selectedSession) this.endJump()
      }),
    )
  }

  /** Of the open session, while a request could be sent. */
  private get idleSessionId(): string | null {
    return this.state.loading || this.workbench.state.busy ? null : this.workbench.selectedSession
  }

  async loadOlder(): Promise<void> {
    const sessionId = this.idleSessionId
    if (sessionId && this.workbench.state.view?.hasMoreHistory) await this.load({ kind: 'historyMore', sessionId })
  }

  /** `beforeLoading` runs only if the request is sent. */
  async loadAround(id: string, beforeLoading: () => void): Promise<void> {
    const sessionId = this.idleSessionId
    if (!sessionId) return
    beforeLoading()
    this.set({ pendingJump: { sessionId, id } })
    if (!(await this.load({ kind: 'historyJump', sessionId, id }))) this.endJump()
  }

  endJump(): void {
    this.set({ pendingJump: null })
  }

  private async load(request: ViewRequest): Promise<boolean> {
    this.set({ loading: true })
    const isLoaded = await this.workbench.execute(request)
    this.set({ loading: false })
    return isLoaded
  }
}
