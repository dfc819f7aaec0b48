import type { CloudPlanRun } from '../../../common/plans/index.ts'
import { keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import type { CloudPlansClient } from '../client/cloud-plans-client.ts'
import { pageSchemas, planDraftKeys } from '../client/records.ts'

interface SelectedPlan {
  id: string | undefined
  /** Newest first. */
  runs: CloudPlanRun[]
  /** Of the next older page. */
  cursor: string | null | undefined
  loadingOlder: boolean
}

const noSelection: SelectedPlan = { id: undefined, runs: [], cursor: null, loadingOlder: false }

/** Which plan is open, and its runs. */
export class SelectedPlanStore extends Store<SelectedPlan> {
  private readonly reads = new LatestRun(this.signal)
  private readonly olderReads = new LatestRun(this.signal)

  constructor(private readonly dependencies: { client: CloudPlansClient; onFailure(error: unknown): void }) {
    super(noSelection)
  }

  select(id: string): Promise<void> {
    this.clear()
    this.set({ id })
    return this.read()
  }

  clear(): void {
    this.reads.abort()
    this.olderReads.abort()
    this.set(noSelection)
  }

  /** When the service fails, shows the runs as they were last stored. */
  async read(): Promise<void> {
    try {
      await this.readNewest()
    } catch (error) {
      await this.showStored()
      this.dependencies.onFailure(error)
    }
  }

  /** For a read that the user didn't ask for: what is shown stays, and the next change tries again. */
  async readQuietly(): Promise<void> {
    await this.readNewest().catch(() => {})
  }

  async loadOlder(): Promise<void> {
    const { client, onFailure } = this.dependencies
    const { id, cursor, loadingOlder } = this.state
    if (!cursor || loadingOlder) return
    this.set({ loadingOlder: true })
    try {
      await this.olderReads.run(
        () => client.get(`/plans/${id}/runs?before=${cursor}`, pageSchemas.runs),
        ({ items, next_cursor }) => {
          const { runs } = this.state
          const older = items.filter(run => !runs.some(shown => shown.id === run.id))
          this.set({ runs: [...runs, ...older], cursor: next_cursor, loadingOlder: false })
        },
      )
    } catch (error) {
      this.set({ loadingOlder: false })
      onFailure(error)
    }
  }

  private async readNewest(): Promise<void> {
    const { client } = this.dependencies
    const { id } = this.state
    if (!id) return
    await this.reads.run(
      () => client.get(`/plans/${id}/runs`, pageSchemas.runs),
      page => {
        // An older page that is still on its way would leave a gap behind this one.
        this.olderReads.abort()
        this.set({ runs: keepUnchanged(this.state.runs, page.items), cursor: page.next_cursor, loadingOlder: false })
        return client.store(planDraftKeys.runs(id), page)
      },
    )
  }

  private async showStored(): Promise<void> {
    const { id } = this.state
    if (!id) return
    await this.reads.run(
      // The caller tells the service's failure, which is the one that matters.
      () => this.dependencies.client.readStored(planDraftKeys.runs(id), pageSchemas.runs).catch(() => null),
      page => this.set({ runs: page?.items ?? [] }),
    )
  }
}
