import type { CloudPlan } from '../../../common/plans/index.ts'
import { LatestRun, Store } from '../../base/index.ts'
import type { CloudPlansClient } from '../client/cloud-plans-client.ts'
import { historyExtraSchema, type PlanHistoryExtra, pageSchemas, planDraftKeys } from '../client/records.ts'

/** One plan's occurrences, and its results from before it moved to the cloud. */
export class ExtraRecordsStore extends Store<PlanHistoryExtra & { olderFailed: boolean }> {
  private readonly reads = new LatestRun(this.signal)

  constructor(
    private readonly client: CloudPlansClient,
    private readonly plan: Pick<CloudPlan, 'id' | 'migration_id'>,
  ) {
    super({ legacy: [], next: null, occurrences: [], olderFailed: false })
  }

  /** A failure leaves what is shown, and isn't told: the page says already that it is offline. */
  async read(): Promise<void> {
    const key = planDraftKeys.extra(this.plan.id)
    await this.reads.run(
      () => this.client.readStored(key, historyExtraSchema).catch(() => null),
      async stored => {
        if (stored) this.show(stored)
        await this.reads.run(
          () => this.fetchAndStore(key).catch(() => null),
          extra => extra && this.show(extra, false),
        )
      },
    )
  }

  async loadOlder(): Promise<void> {
    const { next } = this.state
    try {
      const page = await this.client.get(
        `/plans/${this.plan.id}/legacy-results?before=${next}`,
        pageSchemas.legacyResults,
      )
      // A second click has asked for the same page.
      if (next !== this.state.next) return
      this.set({ legacy: [...this.state.legacy, ...page.items], next: page.next_cursor ?? null, olderFailed: false })
    } catch {
      this.set({ olderFailed: true })
    }
  }

  /** Old results don't change any more, so the further pages that the user has loaded stay. */
  private show(extra: PlanHistoryExtra, olderFailed = this.state.olderFailed): void {
    const { legacy, next } = this.state.legacy.length > extra.legacy.length ? this.state : extra
    this.set({ ...extra, legacy, next, olderFailed })
  }

  private async fetchAndStore(key: string): Promise<PlanHistoryExtra> {
    const { client, plan } = this
    const [occurrences, legacy] = await Promise.all([
      client.get(`/plans/${plan.id}/occurrences`, pageSchemas.occurrences),
      plan.migration_id ? client.get(`/plans/${plan.id}/legacy-results`, pageSchemas.legacyResults) : undefined,
    ])
    const extra = { legacy: legacy?.items ?? [], next: legacy?.next_cursor ?? null, occurrences: occurrences.items }
    void client.store(key, extra)
    return extra
  }
}
