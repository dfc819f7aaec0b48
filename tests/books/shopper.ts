import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { answerOf } from '../../services/answers.fixture.ts'
import { plans } from '../../services/membership/plans.ts'
import { traceHeaders } from '../support/services.ts'
import type { Market } from './market.ts'

const errandsInRun = 8
const mostTries = 3000
const ordersPath = '/api/v1/subscriptions/payments/orders'
const rewardsPath = '/api/v1/activity-rewards'

/** What the clients were told had happened. */
export interface Confirmed {
  orders: number
  redemptions: number
  claims: number
}

interface ShopperDependencies {
  origin: string
  token: string
  market: Market
  confirmed: Confirmed
  random(): number
  beforeRequest(): void
}

/** A client that buys, redeems and claims at random, and sends each request again until it is answered. */
export class Shopper {
  constructor(private readonly dependencies: ShopperDependencies) {}

  async run(): Promise<void> {
    for (let errand = 0; errand < errandsInRun; errand++) {
      await this.pick([this.buy, this.redeem, this.redeem, this.claim])?.()
    }
  }

  /** Paying races with closing. */
  private readonly buy = async () => {
    const purchase = { plan_version_id: this.pick(Object.values(plans))?.id, operation_id: randomUUID() }
    const { id } = (await this.post(ordersPath, purchase)).body
    this.dependencies.confirmed.orders++
    const pay = () =>
      this.persist(`/pay/${id}`, { headers: { origin: this.dependencies.origin } }, sent =>
        sent.then(page => page.text()),
      )
    const close = () => this.post(`${ordersPath}/${id}/close`)
    const soon = async (act?: () => Promise<unknown>) => {
      await sleep(this.dependencies.random() * 8)
      await act?.()
    }
    await Promise.all([soon(pay), soon(this.pick([pay, close])), soon(close)])
  }

  private readonly redeem = async () => {
    const item_id = this.pick(this.dependencies.market.itemIds)
    const { preview_token } = (await this.post(`${rewardsPath}/redemptions/preview`, { item_id })).body
    if (preview_token) await this.confirm('redemptions', { item_id, preview_token })
  }

  private readonly claim = async () => {
    const { preview_token } = (await this.post(`${rewardsPath}/codes/preview`, { code: this.dependencies.market.code }))
      .body
    if (preview_token) await this.confirm('claims', { preview_token })
  }

  private async confirm(kind: 'redemptions' | 'claims', preview: object): Promise<void> {
    const { status } = await this.post(`${rewardsPath}/${kind}`, { ...preview, operation_id: randomUUID() })
    if (status === 200) this.dependencies.confirmed[kind]++
  }

  private post(path: string, body?: object) {
    const headers = {
      ...traceHeaders(),
      authorization: `Bearer ${this.dependencies.token}`,
      'content-type': 'application/json',
    }
    return this.persist(path, { headers, body: body && JSON.stringify(body) }, answerOf)
  }

  private async persist<Answer>(
    path: string,
    init: RequestInit,
    read: (sent: Promise<Response>) => Promise<Answer>,
  ): Promise<Answer> {
    this.dependencies.beforeRequest()
    for (let tries = 1; ; tries++) {
      try {
        return await read(fetch(this.dependencies.origin + path, { ...init, method: 'POST' }))
      } catch (error) {
        if (tries === mostTries) throw error
        await sleep(20)
      }
    }
  }

  private pick<Choice>(choices: Choice[]): Choice | undefined {
    return choices[Math.floor(this.dependencies.random() * choices.length)]
  }
}
