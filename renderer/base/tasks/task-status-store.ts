import type { DesktopApi } from '../../../common/bridge/index.ts'
import { Fence } from '../../../common/fence.ts'
import {
  type BrowserTaskControlRequest,
  emptyTaskOverview,
  type TaskOverview,
} from '../../../common/workbench/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { endAll, Store } from '../store/index.ts'
import { onWindowEvent } from '../window-events.ts'
import { browserControlErrorText } from './browser-control.ts'

export interface TaskStatusState {
  /** The account revision that the overview belongs to. */
  scope?: number
  overview: TaskOverview
  loaded: boolean
  /** The last read failed. */
  stale: boolean
}

export const noTaskStatus: TaskStatusState = { overview: emptyTaskOverview(), loaded: false, stale: false }

const pollMs = 15_000

/** The desktop has answered a command, and refused it. */
class BrowserControlRefusal extends Error {
  readonly confirmed = true

  constructor(readonly reason: string) {
    super(browserControlErrorText(reason))
  }
}

/** The window's one copy of the task overview. It is kept up to date only while a view observes it. */
export class TaskStatusStore extends Store<TaskStatusState> {
  private observers = 0
  private stopFeed?: Unsubscribe
  private refreshing?: Promise<void>
  /** Grows with whatever makes a result that is still on its way too old. */
  private version = 0

  constructor(private readonly desktop: DesktopApi) {
    super(noTaskStatus)
  }

  observe(): Unsubscribe {
    this.observers++
    if (this.observers === 1) this.startFeed()
    return () => {
      this.observers--
      if (this.observers > 0) return
      this.stopFeed?.()
      this.reset(this.state.scope)
    }
  }

  adopt(scope: number): void {
    if (scope === this.state.scope) return
    this.reset(scope)
    if (this.observers > 0) void this.refresh()
  }

  refresh(): Promise<void> {
    if (this.refreshing) return this.refreshing
    const read = this.read().finally(() => {
      if (this.refreshing === read) this.refreshing = undefined
    })
    this.refreshing = read
    return read
  }

  /** Rejects with the words to show, once the overview tells the state that led to the refusal. */
  async send(request: BrowserTaskControlRequest): Promise<TaskOverview> {
    const fence = new Fence(() => [this.version])
    const result = await this.desktop.browserTaskControl(request)
    if (!result.ok) {
      await this.refresh()
      throw new BrowserControlRefusal(result.message)
    }
    if (fence.holds) this.receive(result.value)
    return result.value
  }

  private startFeed(): void {
    this.reset(this.state.scope)
    this.stopFeed = endAll(
      this.desktop.onTaskStatus(overview => this.receive(overview)),
      this.timers.every(pollMs, () => void this.refresh()),
      onWindowEvent('focus', () => void this.refresh()),
    )
    void this.refresh()
  }

  private async read(): Promise<void> {
    const fence = new Fence(() => [this.version])
    const overview = await readOverview(this.desktop)
    if (!fence.holds) return
    if (overview) this.receive(overview)
    else this.set({ stale: true })
  }

  private receive(overview: TaskOverview): void {
    this.version++
    this.set({ overview, loaded: true, stale: false })
  }

  private reset(scope: number | undefined): void {
    this.version++
    this.refreshing = undefined
    this.set({ ...noTaskStatus, scope })
  }
}

/** Returns nothing when it can't be told. While nobody is signed in there are no tasks. */
async function readOverview(desktop: DesktopApi): Promise<TaskOverview | undefined> {
  const result = await desktop.browserTaskControl({ kind: 'state' }).catch(() => undefined)
  if (result?.ok) return result.value
  return result?.message === 'OWNER_MISMATCH' ? noTaskStatus.overview : undefined
}
