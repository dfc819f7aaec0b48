import { newId } from '../../../lib/pure/clock.ts'
import { Store } from '../../base/index.ts'
import {
  type CloudComputer,
  CloudComputerClient,
  type CloudWorkspace,
  cloudCodeText,
  cloudErrorText,
  isRefusal,
  type ShutdownRequest,
} from '../client/index.ts'

interface ShutdownState {
  computer: CloudComputer
  /** Whether the last read succeeded. Unknown before the first. */
  live?: boolean
  submitting: boolean
  /** The service may have it, so a retry sends this very one. */
  request?: ShutdownRequest
  /** What became of the last change. */
  outcome?: 'applied' | 'submitted'
  error: string
}

export interface ShutdownDependencies {
  revision: number
  computer: CloudComputer
  onCatalog(workspace: CloudWorkspace): void
}

const readEveryMs = 2000

export function parseMinutes(text: string): number | undefined {
  const minutes = /^\d+$/.test(text) ? Number(text) : 0
  return minutes >= 1 && minutes <= 1440 ? minutes : undefined
}

/** Shows and changes the time at which a running computer stops by itself. */
export class ShutdownStore extends Store<ShutdownState> {
  private readonly client: CloudComputerClient
  private readsAsked = 0
  private lastReadShown = 0

  constructor(private readonly dependencies: ShutdownDependencies) {
    super({ computer: dependencies.computer, submitting: false, error: '' })
    this.client = new CloudComputerClient(dependencies.revision, this.signal)
  }

  /** A computer that was started again since the dialog opened needs a plan of its own. */
  get mayChange(): boolean {
    const { live, computer } = this.state
    const plan = computer.shutdown
    if (!live || computer.state !== 'ready' || !plan?.supported) return false
    return (
      plan.epoch === this.dependencies.computer.shutdown?.epoch &&
      !['triggered', 'completed'].includes(plan.status ?? '')
    )
  }

  protected override onStart(): void {
    this.timers.every(readEveryMs, () => void this.read())
    void this.read()
  }

  /** Null cancels the plan. A request that waits for a retry is sent as it was. */
  async submit(after_minutes: number | null): Promise<void> {
    const { computer, submitting } = this.state
    if (submitting || !computer.shutdown || !(this.state.request || this.mayChange)) return
    const { epoch, revision: expected_revision } = computer.shutdown
    const request = this.state.request ?? { operation_id: newId(), epoch, expected_revision, after_minutes }
    this.set({ request, submitting: true, outcome: undefined, error: '' })
    try {
      const { status, result } = await this.client.shutdown(computer.id, request)
      this.set({ request: undefined })
      if (status === 'rejected' || status === 'uncertain') this.set({ error: cloudCodeText(result.code) })
      else this.set({ outcome: status === 'applied' ? 'applied' : 'submitted' })
    } catch (failure) {
      this.set({ request: isRefusal(failure) ? undefined : request, error: cloudErrorText(failure) })
    }
    await this.read()
    this.set({ submitting: false })
  }

  /** An answer counts unless a later one has come. If only the latest question's did, a slow line would show none. */
  private async read(): Promise<void> {
    const number = ++this.readsAsked
    const workspace = await this.client.workspace(this.state.computer.id).catch(() => undefined)
    if (this.ended || number < this.lastReadShown) return
    this.lastReadShown = number
    this.set({ live: workspace !== undefined, computer: workspace?.computer ?? this.state.computer })
    if (workspace) this.dependencies.onCatalog(workspace)
  }
}
