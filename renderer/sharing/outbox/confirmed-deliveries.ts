import type { ShareJobSummary, ShareTargetSummary } from '../../../common/sharing/index.ts'

const freshMs = 60_000
const longestPauseMs = 30_000

export interface DeliveryHost {
  isShown(messageId: string): boolean
  onConfirmed(messageIds: string[], signal: AbortSignal): Promise<void> | undefined
}

interface Delivery {
  messageIds: string[]
  failures: number
  /** Never again while it is in flight, and once it is done. */
  dueAt: number
}

/** Hands the messages of a share that has just arrived to the conversation, which would else wait for its next poll. */
export class ConfirmedDeliveries {
  private readonly lifetime = new AbortController()
  private fresh = new Map<string, Delivery>()

  constructor(private readonly host: DeliveryHost) {}

  follow(shares: readonly { job: ShareJobSummary; target: ShareTargetSummary }[]): void {
    const known = this.fresh
    this.fresh = new Map()
    for (const { job, target } of shares) {
      const { status, messageIds, confirmedAt = job.createdAt } = target
      if (status !== 'confirmed' || messageIds.length === 0 || Date.now() - Date.parse(confirmedAt) > freshMs) continue
      const key = `${job.id}:${messageIds.join(',')}`
      this.fresh.set(key, known.get(key) ?? { messageIds, failures: 0, dueAt: 0 })
    }
    this.handOver()
  }

  handOver(): void {
    for (const delivery of this.fresh.values()) {
      if (delivery.dueAt <= performance.now()) void this.attempt(delivery)
    }
  }

  stop(): void {
    this.lifetime.abort()
  }

  private async attempt(delivery: Delivery): Promise<void> {
    delivery.dueAt = Number.POSITIVE_INFINITY
    if (delivery.messageIds.every(id => this.host.isShown(id))) return
    try {
      await this.host.onConfirmed(delivery.messageIds, this.lifetime.signal)
    } catch {
      // The service hasn't listed them yet.
      delivery.failures += 1
      delivery.dueAt = performance.now() + Math.min(longestPauseMs, 1000 * 2 ** delivery.failures)
    }
  }
}
