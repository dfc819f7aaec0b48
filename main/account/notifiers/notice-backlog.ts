import * as v from 'valibot'
import { type ConversationRef, conversationKey, isConversationRef, isMessageId } from '../../../common/account/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { dropOldest, keepNewest } from '../../../lib/pure/ring.ts'

const pendingNotice = v.object({
  conversation: v.custom<ConversationRef>(isConversationRef),
  messageId: v.custom<string>(isMessageId),
  received: v.pipe(v.number(), v.finite()),
  cancelled: v.optional(v.boolean()),
})

export type PendingNotice = v.InferOutput<typeof pendingNotice>

const mostSeen = 128
const mostPending = 100
const lifetimeMs = 600_000

export function isStale({ received }: PendingNotice, now: number): boolean {
  return now - received >= lifetimeMs
}

/** The newest message of each conversation that the user may have to be told of, and those that are done with. */
export class NoticeBacklog {
  /** It has left `pending` by the time it is shown, and can still be called off. */
  delivering: PendingNotice | undefined
  private seen = new Set<string>()
  private readonly pending = new Map<string, PendingNotice>()

  get waiting(): PendingNotice[] {
    return [...this.pending.values()]
  }

  load(stored: unknown, now: number): void {
    const { seen, pending } = fieldsOf(stored)
    this.seen = new Set(lastOf(seen, mostSeen).filter(isMessageId))
    for (const entry of lastOf(pending, mostPending)) {
      if (v.is(pendingNotice, entry) && !isStale(entry, now))
        this.pending.set(conversationKey(entry.conversation), entry)
    }
  }

  toRecord(): { seen: string[]; pending: PendingNotice[] } {
    return { seen: [...this.seen], pending: structuredClone(this.waiting) }
  }

  add(entry: PendingNotice): void {
    if (this.seen.has(entry.messageId)) return
    keepNewest(this.pending, conversationKey(entry.conversation), entry, mostPending)
  }

  /** False once a newer message has taken its place, or it was withdrawn. */
  has(entry: PendingNotice): boolean {
    return this.pending.get(conversationKey(entry.conversation)) === entry
  }

  drop(entry: PendingNotice): void {
    if (this.has(entry)) this.pending.delete(conversationKey(entry.conversation))
  }

  /** One that fails each time would otherwise keep back all the others. */
  postpone(entry: PendingNotice): void {
    if (!this.has(entry)) return
    this.drop(entry)
    this.add(entry)
  }

  markSeen(entry: PendingNotice): void {
    this.drop(entry)
    this.seen.add(entry.messageId)
    dropOldest(this.seen, mostSeen)
  }

  unmarkSeen(entry: PendingNotice): void {
    const key = conversationKey(entry.conversation)
    this.seen.delete(entry.messageId)
    if (!entry.cancelled && !this.pending.has(key)) this.pending.set(key, entry)
  }

  withdraw(conversation: ConversationRef): void {
    const key = conversationKey(conversation)
    this.pending.delete(key)
    if (this.delivering && conversationKey(this.delivering.conversation) === key) this.delivering.cancelled = true
  }

  withdrawAll(): void {
    this.cancelAll()
    this.pending.clear()
  }

  /** The entries stay, so that their messages still come to count as seen. */
  cancelAll(): void {
    for (const entry of this.pending.values()) entry.cancelled = true
    if (this.delivering) this.delivering.cancelled = true
  }
}

function lastOf(list: unknown, count: number): unknown[] {
  return Array.isArray(list) ? list.slice(-count) : []
}
