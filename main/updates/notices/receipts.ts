import { invalidInput } from '../../../common/errors/index.ts'
import {
  type Announcement,
  type AnnouncementReceipt,
  announcementKey,
  receiptEventTypes,
} from '../../../common/updates/index.ts'
import { fieldsOf, isIntegerBetween, isRecord, oneOf } from '../../../lib/pure/records.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import { sha256Hex } from '../../../lib/sha256.ts'

export const mostPendingReceipts = 200
const receiptsPerFlush = 20

const receiptStateOrder = new Map([
  ['unseen', 0],
  ['seen', 1],
  ['dismissed', 3],
  ['acknowledged', 3],
])
const rankOf = (state: string) => receiptStateOrder.get(state) ?? 2

/** A state never moves back: what was dismissed isn't merely seen afterwards. */
function mergeReceiptStates(existing: string, next: string): string {
  return rankOf(next) > rankOf(existing) ? next : existing
}

export function checkReceipt(given: unknown): AnnouncementReceipt {
  const { announcementId, revision, eventType: type, metadata } = fieldsOf(given)
  if (!isIntegerBetween(announcementId, 1) || !isIntegerBetween(revision, 1)) throw invalidInput('公告标识无效。')
  const eventType = oneOf(type, receiptEventTypes)
  if (!eventType) throw invalidInput('公告事件无效。')
  return { announcementId, revision, eventType, ...(isRecord(metadata) && { metadata }) }
}

/** The same however often the receipt is sent, so that the service counts it once. */
export function receiptEventId(accountHash: string, receipt: AnnouncementReceipt): string {
  return `vrd-${sha256Hex(`${accountHash}:${receiptKey(receipt)}`).slice(0, 32)}`
}

function receiptKey({ announcementId, revision, eventType }: AnnouncementReceipt): string {
  return `${announcementId}:${revision}:${eventType}`
}

/** What one account has done with its announcements, and which of that the service hasn't heard yet. */
export class Receipts {
  private readonly states: Map<string, string>
  private readonly unsent: Map<string, AnnouncementReceipt>

  constructor(items: Announcement[] = [], pending: AnnouncementReceipt[] = []) {
    this.states = new Map(items.map(item => [announcementKey(item), item.receipt_state]))
    this.unsent = new Map(pending.map(receipt => [receiptKey(receipt), receipt]))
  }

  get pending(): AnnouncementReceipt[] {
    return [...this.unsent.values()]
  }

  add(receipt: AnnouncementReceipt): void {
    const key = announcementKey({ id: receipt.announcementId, revision: receipt.revision })
    this.states.set(key, mergeReceiptStates(this.states.get(key) ?? 'unseen', receipt.eventType))
    this.unsent.set(receiptKey(receipt), receipt)
    dropOldest(this.unsent, mostPendingReceipts)
  }

  applyTo(items: Announcement[]): Announcement[] {
    return items.map(item => {
      const known = this.states.get(announcementKey(item)) ?? 'unseen'
      return { ...item, receipt_state: mergeReceiptStates(known, item.receipt_state) }
    })
  }

  /** Up to the first that fails. That one goes to the end, or one that is refused for good would hold up the rest. */
  async sendSome(send: (receipt: AnnouncementReceipt) => Promise<unknown>): Promise<void> {
    for (const receipt of this.pending.slice(0, receiptsPerFlush)) {
      const key = receiptKey(receipt)
      try {
        await send(receipt)
        this.unsent.delete(key)
      } catch {
        if (this.unsent.delete(key)) this.unsent.set(key, receipt)
        return
      }
    }
  }
}
