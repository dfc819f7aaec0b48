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
    const { id, cursor, loadingOlder } = this.state
    if (!id || !cursor || loadingOlder) return
    this.set({ loadingOlder: true })
    try {
      await this.olderReads.run(
        () => this.readPage(id, cursor),
        ({ items, next_cursor }) => {
          const { runs } = this.state
          const older = items.filter(run => !runs.some(shown => shown.id === run.id))
          this.set({ runs: [...runs, ...older], cursor: next_cursor, loadingOlder: false })
        },
      )
    } catch (error) {
      this.set({ loadingOlder: false })
      this.dependencies.onFailure(error)
    }
  }

  private async readNewest(): Promise<void> {
    const { client } = this.dependencies
    const { id } = this.state
    if (!id) return
    await this.reads.run(
      signal => this.readBack(id, signal),
      ({ newest, runs, cursor }) => {
        const { loadingOlder } = this.state
        // An older page that is still on its way would leave a gap behind these.
        this.olderReads.abort()
        this.set({ runs: keepUnchanged(this.state.runs, runs), cursor, loadingOlder: false })
        if (loadingOlder) void this.loadOlder()
        return client.store(planDraftKeys.runs(id), newest)
      },
    )
  }

  /** As far as the user has read, since any change of any plan leads here. */
  private async readBack(id: string, signal: AbortSignal) {
    const newest = await this.readPage(id)
    const runs = [...newest.items]
    let page = newest
    // An empty page that names a next one would be followed for ever.
    while (page.next_cursor && page.items.length > 0 && runs.length < this.state.runs.length) {
      page = await this.readPage(id, page.next_cursor)
      signal.throwIfAborted()
      runs.push(...page.items)
    }
    return { newest, runs, cursor: page.next_cursor }
  }

  private readPage(id: string, before?: string) {
    return this.dependencies.client.get(`/plans/${id}/runs${before ? `?before=${before}` : ''}`, pageSchemas.runs)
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
