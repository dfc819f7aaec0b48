// What the service says was delivered is believed only if it fits the recipient and all that was said before.

import { areDistinct, isServiceId, isTimeText, type ShareRecipient } from '../../../common/sharing/index.ts'
import { fieldsOf, isIntegerBetween } from '../../../lib/pure/records.ts'
import type { ShareTarget } from '../outbox/share-record.ts'
import type { ServiceRecord } from '../share-call.ts'

/**
 * The fields a receipt must have before it is used. `isReceiptFor` establishes them at run time,
 * since the service's answer arrives untyped.
 */
interface MessageReceipt {
  message_id: string
  conversation_id: string
  sequence_no: number
  created_at: string
}

export interface Delivered {
  messageIds: string[]
  /** When the last of them was written. */
  confirmedAt?: string
}

/**
 * `next` equals the number of receipts so far, so it is also the index of the message to be sent
 * next.
 */
export interface ForwardBatch extends Delivered {
  batchId: string
  status: 'pending' | 'completed' | 'cancelled'
  next: number
}

/** Returns nothing while it isn't published. */
export function checkSharePublication(receipt: ServiceRecord, target: ShareTarget): Delivered | undefined {
  const { schema_version, delivery_id, status, message_id, conversation_id, sequence_no, created_at } = receipt
  if (schema_version === 'virconnect.share-publication/v1' && delivery_id === target.deliveryId) {
    // An unpublished answer must have null in all four fields. One that says `not_published` but
    // names a message contradicts itself and ends in the error below.
    const isEmpty = [message_id, conversation_id, sequence_no, created_at].every(field => field === null)
    if (status === 'not_published' && isEmpty) return undefined
    // The answer is itself the receipt of its single message. Wrapped in a list, it passes through
    // the same checks as several messages do.
    const messages = [receipt]
    if (status === 'published' && areReceiptsFor(target, messages)) return deliveredBy(messages)
  }
  throw new Error('Invalid receipt')
}

/** Returns nothing while it isn't published. */
export function checkAttachmentPublication(
  { schema_version, delivery_id, status, messages }: ServiceRecord,
  target: ShareTarget,
  expectedCount: number,
): Delivered | undefined {
  const isOwn = schema_version === 'virconnect.attachment-publication/v1' && delivery_id === target.deliveryId
  if (!isOwn || !Array.isArray(messages)) throw new Error('Invalid attachment receipt')
  if (status === 'not_published' && messages.length === 0) return undefined
  // A publication counts as a whole: with 3 messages expected, an answer listing 2 is refused, not
  // taken as partly delivered.
  if (status !== 'published' || messages.length !== expectedCount) throw new Error('Incomplete attachment receipt')
  if (!areReceiptsFor(target, messages)) throw new Error('Invalid attachment receipt')
  return deliveredBy(messages)
}

export function checkForwardBatch(answer: ServiceRecord, target: ShareTarget, expectedCount: number): ForwardBatch {
  const { schema_version, batch_id: batchId, total, status, next_index: next, receipts } = answer
  // The first answer may bring a new batch id; later ones must repeat the stored one. Progress
  // can't go backwards: with a total of 4 and 2 ids stored, a pending or cancelled batch may stand
  // at 2 to 4, and a completed one must stand at 4. `next` must also match the number of receipts.
  if (
    schema_version !== 'virconnect.direct-forward-batch/v1' ||
    !isServiceId('forward_batch', batchId) ||
    batchId !== (target.batchId ?? batchId) ||
    total !== expectedCount ||
    (status !== 'pending' && status !== 'completed' && status !== 'cancelled') ||
    !Array.isArray(receipts) ||
    next !== receipts.length ||
    !isIntegerBetween(next, status === 'completed' ? total : target.messageIds.length, total)
  ) {
    throw new Error('Invalid forwarding receipt')
  }
  // Messages reported earlier must come first again, in the same order: after `a, b`, the answer
  // `a, b, c` is accepted and `a, c, b` is refused.
  if (!areReceiptsFor(target, receipts) || target.messageIds.some((id, index) => receipts[index]?.message_id !== id)) {
    throw new Error('Invalid forwarding message receipt')
  }
  return { batchId, status, next, ...deliveredBy(receipts) }
}

function areReceiptsFor(recipient: ShareRecipient, receipts: unknown[]): receipts is MessageReceipt[] {
  // Each receipt is checked by itself first, since the comparison below reads fields that must
  // exist.
  if (!receipts.every(receipt => isReceiptFor(recipient, receipt))) return false
  // Neighbours must share a conversation and rise in sequence. Gaps are allowed, as others may
  // write in between: 4, 5, 9 passes, while 4, 4 doesn't.
  const followsOn = ({ conversation_id, sequence_no }: MessageReceipt, before?: MessageReceipt) =>
    !before || (conversation_id === before.conversation_id && sequence_no > before.sequence_no)
  // The first receipt has no predecessor and passes, and so does an empty list, which a batch
  // before its first step needs.
  return (
    receipts.every((receipt, index) => followsOn(receipt, receipts[index - 1])) &&
    areDistinct(receipts.map(({ message_id }) => message_id))
  )
}

function isReceiptFor({ id, kind }: ShareRecipient, receipt: unknown): receipt is MessageReceipt {
  const { message_id, conversation_id, sequence_no, created_at } = fieldsOf(receipt)
  // A friend's conversation has an id of its own, so only its form can be checked. For other
  // recipients the conversation must be the recipient itself.
  const isInPlace =
    kind === 'friend'
      ? isServiceId('direct_message', message_id) && isServiceId('direct_thread', conversation_id)
      : isServiceId('message', message_id) && conversation_id === id
  return isInPlace && isIntegerBetween(sequence_no, 1) && isTimeText(created_at)
}

function deliveredBy(receipts: MessageReceipt[]): Delivered {
  // The receipts are in sequence order by now, so the last one gives the time. An empty list gives
  // no ids and no time.
  return { messageIds: receipts.map(({ message_id }) => message_id), confirmedAt: receipts.at(-1)?.created_at }
}
