/*
 * Loads the reward history one page at a time for the chosen record type. Opening the first list,
 * changing the type and paging all go through `show`, which resets the state, fetches and stores
 * the page or an error.
 */
import { DesktopRequestClient, LatestRun, Store } from '../../base/index.ts'
import { checkedAnswer } from '../service-answer.ts'
import { type HistoryRecord, historyPageSchema } from './records.ts'
import { rewardsErrorText } from './texts.ts'
import type { Bilingual } from './wording.ts'

export const historyPageSize = 10

const rewardHistoryPaths = {
  ledger: '/v1/activity-points/ledger',
  orders: '/v1/activity-points/orders',
  invitations: '/v1/activity-points/invitations',
  'reward-orders': '/v1/activity-rewards/orders',
  claims: '/v1/activity-rewards/claims',
}

export type HistoryType = keyof typeof rewardHistoryPaths

interface HistoryState {
  type: HistoryType
  offset: number
  items: HistoryRecord[]
  total: number
  loading: boolean
  error?: Bilingual
}

export class HistoryStore extends Store<HistoryState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(private readonly revision: number) {
    // `loading` starts as true so that the empty list is not taken for an empty history before the
    // first answer.
    super({ type: 'ledger', offset: 0, items: [], total: 0, loading: true })
  }

  protected override onStart(): void {
    void this.show('ledger')
  }

  /**
   * Leaving out `offset` returns to the first page, as when the type changes. `show('orders', 20)`
   * asks for up to ten orders after the first twenty, which is the third page.
   */
  async show(type: HistoryType, offset = 0): Promise<void> {
    // Type and offset change before the request, so after a failure the state still names the page
    // that was asked for. `total` keeps its old value until a new page arrives.
    this.set({ type, offset, items: [], error: undefined, loading: true })
    const options = { revision: this.revision, params: { offset, limit: historyPageSize } }
    try {
      await this.loads.run(
        signal =>
          checkedAnswer(historyPageSchema, DesktopRequestClient.get(rewardHistoryPaths[type], { ...options, signal })),
        page => this.set({ ...page, loading: false }),
      )
    } catch (error) {
      this.set({ error: rewardsErrorText(error), loading: false })
    }
  }
}
