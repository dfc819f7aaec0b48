import type * as v from 'valibot'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import {
  type CancelTimer,
  DesktopRequestClient,
  LatestRun,
  onWindowEvent,
  raiseWindowEvent,
  Store,
} from '../../base/index.ts'
import { checkedAnswer } from '../service-answer.ts'
import {
  type CurrentSubscription,
  cardListSchema,
  type OrderList,
  orderListSchema,
  ordersPath,
  planListSchema,
  type RefreshCard,
  type SubscriptionPlan,
  subscriptionSchema,
  type UsageWindows,
  usageSchema,
} from './records.ts'

const infoShownMs = 5000

export interface MembershipState {
  plans: SubscriptionPlan[]
  /** Absent until the first load. */
  current?: CurrentSubscription
  windows?: UsageWindows
  cards: RefreshCard[]
  orders: OrderList
  error?: string
  info?: string
  busy: boolean
}

/** What the membership page shows, and its rule of one action at a time. Cards, checkout and invoice build on it. */
export class MembershipStore extends Store<MembershipState> {
  private readonly loads = new LatestRun(this.signal)
  private cancelInfoTimer?: CancelTimer

  constructor(readonly revision: number) {
    super({ plans: [], cards: [], orders: { items: [] }, busy: false })
  }

  protected override onStart(): void {
    this.endWithView(onWindowEvent('vrd:rewards-changed', () => void this.reload()))
    void this.refresh()
  }

  refresh(): Promise<void> {
    return this.runPageAction(() => this.loadMembership())
  }

  /** An action that comes while another runs is dropped. */
  async runPageAction(action: () => Promise<void>): Promise<void> {
    if (this.state.busy) return
    this.set({ busy: true, error: undefined, info: undefined })
    try {
      await action()
    } catch (error) {
      this.showError(failureText(error, '操作未完成，请重试。'))
    } finally {
      this.set({ busy: false })
    }
  }

  /** Replaces everything or nothing. An answer from before a payment never comes over one from after it. */
  async loadMembership(): Promise<void> {
    await this.loads.run(
      () => this.readMembership(),
      membership => {
        raiseWindowEvent('vrd:membership-changed')
        this.set(membership)
      },
    )
  }

  /** For a change that was made beside the page's actions, and so must not be dropped for one. */
  async reload(): Promise<void> {
    try {
      await this.loadMembership()
    } catch (error) {
      this.showError(failureText(error, '权益更新未完成，请刷新。'))
    }
  }

  /** Tasks go on using the quota while the page is open. A failure leaves what was known. */
  async updateUsage(): Promise<void> {
    const usage = this.state.windows && (await this.readUsage().catch(() => undefined))
    if (usage) this.set({ windows: usage.windows })
  }

  showError(error: string): void {
    this.set({ error })
  }

  showInfo(info: string): void {
    this.cancelInfoTimer?.()
    this.cancelInfoTimer = this.timers.after(infoShownMs, () => this.set({ info: undefined }))
    this.set({ info })
  }

  get<Answer>(path: string, schema: v.GenericSchema<unknown, Answer>): Promise<Answer> {
    return checkedAnswer(schema, DesktopRequestClient.get(path, { revision: this.revision, signal: this.signal }))
  }

  /** What the user has confirmed isn't called off by leaving the page. */
  post<Answer>(path: string, schema: v.GenericSchema<unknown, Answer>, body?: object): Promise<Answer> {
    return checkedAnswer(schema, DesktopRequestClient.post(path, body, { revision: this.revision }))
  }

  private async readMembership() {
    const [plans, current, cards, orders] = await Promise.all([
      this.get('/v1/subscriptions/plans', planListSchema),
      this.get('/v1/subscriptions/current', subscriptionSchema),
      this.get('/v1/benefits/cards', cardListSchema),
      this.get(ordersPath, orderListSchema),
    ])
    const usage = current.active ? await this.readUsage() : undefined
    return { plans: plans.items, current, cards: cards.items, orders, windows: usage?.windows }
  }

  private readUsage() {
    return this.get('/v1/usage/limits', usageSchema)
  }
}
