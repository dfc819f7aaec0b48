/*
 * Forwards chosen messages from one conversation to another recipient in steps, keeping the
 * progress in a database row. `begin` checks the selection and stores the ordered ids with an
 * empty receipt list; `step` reads the row, sends one item through `sendNext` and saves the longer
 * list. The number of receipts is the cursor: it picks the next message id or, once the ids run
 * out, the note. A batch leaves `pending` through its last step or through `cancel`, and after
 * that it sends nothing more.
 */
import type { Member } from '../../collaboration/conversations/conversations.ts'
import type { Attachment } from '../../collaboration/files/attachments.ts'
import { type Content, filesIn } from '../../collaboration/messages/content.ts'
import type { Message } from '../../collaboration/messages/messages.ts'
import type { Messenger } from '../../collaboration/messenger.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Deliveries } from '../deliveries/deliveries.ts'
import { type Receipt, reach, receiptOf, requireRecipient } from '../deliveries/recipients.ts'
import { refusal } from '../refusals.ts'
import { isStepDue } from '../steps.ts'
import type { ForwardSources } from './forward-sources.ts'

interface ForwardBatch {
  id: string
  senderId: number
  sourceId: string
  recipientId: string
  note: string
  status: 'pending' | 'completed' | 'cancelled'
  messageIds: string[]
  receipts: Receipt[]
}

interface BatchRequest {
  message_ids: string[]
  revision: string
  note: string
  target_id: string
}

/**
 * The table keeps both lists as JSON text, which `begin` and `save` write and `read` parses.
 */
type Row = Omit<ForwardBatch, 'messageIds' | 'receipts'> & { messageIds: string; receipts: string }

export const forwardBatchTables = `
  CREATE TABLE forward_batches (
    id TEXT PRIMARY KEY, sender_id INTEGER NOT NULL REFERENCES accounts,
    source_id TEXT NOT NULL REFERENCES conversations, recipient_id TEXT NOT NULL, note TEXT NOT NULL,
    message_ids TEXT NOT NULL, status TEXT NOT NULL, receipts TEXT NOT NULL)`

interface ForwardBatchesDependencies extends RecordDependencies, Messenger {
  forwardSources: ForwardSources
  deliveries: Deliveries
}

/**
 * Three messages with a note make 4 steps, without one 3. `begin` trims the note, so one of spaces
 * alone adds no step.
 */
const totalOf = ({ messageIds, note }: ForwardBatch) => messageIds.length + (note ? 1 : 0)

/** Copies messages into one recipient's conversation, one a step, and the note last. */
export class ForwardBatches {
  constructor(private readonly dependencies: ForwardBatchesDependencies) {}

  /** Sends nothing yet. Returns its id. */
  begin(reader: Member, { message_ids, revision, note, target_id }: BatchRequest): string {
    const { database, forwardSources, noteEffect } = this.dependencies
    const { accountId, conversation } = reader
    // These come back oldest first, so the stored order is the sending order, however the client
    // listed its ids.
    const messageIds = forwardSources.requireUnchanged(reader, message_ids, revision).map(({ id }) => id)
    requireRecipient(this.dependencies, accountId, target_id)
    const id = newId('forward_batch')
    // The INSERT names no columns, so the values have to follow the order of the table's
    // definition.
    const row = [id, accountId, conversation.id, target_id, note.trim(), JSON.stringify(messageIds)]
    database.run(`INSERT INTO forward_batches VALUES (?, ?, ?, ?, ?, ?, 'pending', '[]')`, ...row)
    noteEffect({ name: 'forward-batch.created', accountId, detail: id })
    return id
  }

  read(senderId: number, id: string): ForwardBatch {
    // Matching the sender as well gives another account's batch the same refusal as an unknown id.
    const row = this.dependencies.database.find<Row>(
      `SELECT id, sender_id AS senderId, source_id AS sourceId, recipient_id AS recipientId, note, status,
         message_ids AS messageIds, receipts
       FROM forward_batches WHERE id = ? AND sender_id = ?`,
      id,
      senderId,
    )
    if (!row) throw refusal('FORWARD_BATCH_NOT_FOUND')
    return { ...row, messageIds: JSON.parse(row.messageIds), receipts: JSON.parse(row.receipts) }
  }

  step(senderId: number, id: string, expectedIndex: number): ForwardBatch {
    const batch = this.read(senderId, id)
    if (!isStepDue(expectedIndex, batch.receipts.length) || batch.status !== 'pending') return batch
    // The send and its receipt belong together: a message sent without a saved receipt would be
    // sent again when the same index is retried.
    return this.dependencies.database.transaction(() => {
      const receipts = [...batch.receipts, ...this.sendNext(batch)]
      return this.save({ ...batch, receipts, status: receipts.length === totalOf(batch) ? 'completed' : 'pending' })
    })
  }

  cancel(senderId: number, id: string): ForwardBatch {
    const batch = this.read(senderId, id)
    // Only the status changes. What was already sent stays with its recipient, and its receipts
    // stay in the row.
    return batch.status === 'pending' ? this.save({ ...batch, status: 'cancelled' }) : batch
  }

  private sendNext({ senderId, sourceId, recipientId, note, messageIds, receipts }: ForwardBatch): Receipt[] {
    const { conversations, messages, forwardSources, deliveries } = this.dependencies
    // For two ids, 0 and 1 receipts pick a message, while 2 reads past the end and gives
    // undefined, which marks the note's step. Without a note the batch was completed before that.
    const id = messageIds[receipts.length]
    // Checked again at each step, as the sender may have left or the message been recalled since
    // `begin`. A refusal saves no receipt, so the batch stays at this index.
    const original = id && forwardSources.requireForwardable(conversations.requireMember(sourceId, senderId), id)
    const sender = reach(this.dependencies, senderId, recipientId)
    if (!original) return [receiptOf(this.dependencies, sender, messages.send(sender, { text: note }))]
    const forwardedFrom = forwardSources.originOf(original)
    if (original.deliveryId) return deliveries.forward(senderId, original.deliveryId, recipientId, forwardedFrom)
    const copyId = messages.send(sender, { ...this.copyOf(original, sender), forwardedFrom })
    return [receiptOf(this.dependencies, sender, copyId)]
  }

  /** With files of its own, so that it outlives a recall of the original. */
  private copyOf({ form, text, parts }: Message, sender: Member): Content {
    const { attachments } = this.dependencies
    const copied = (attachment: Attachment) => attachments.store(sender, attachments.read(attachment))
    const [file] = filesIn(parts)
    if (form === 'text') return { text }
    if (form === 'file' && file) return { file: copied(file.attachment) }
    // Also reached by a `file` message in which no file was found. The order of the parts is kept.
    return {
      parts: parts.map(part => ('attachment' in part ? { ...part, attachment: copied(part.attachment) } : part)),
    }
  }

  private save(batch: ForwardBatch): ForwardBatch {
    const sql = 'UPDATE forward_batches SET status = ?, receipts = ? WHERE id = ?'
    this.dependencies.database.run(sql, batch.status, JSON.stringify(batch.receipts), batch.id)
    return batch
  }
}

export function batchJson(batch: ForwardBatch) {
  const { id, status, receipts } = batch
  const progress = { total: totalOf(batch), status, next_index: receipts.length, receipts }
  return { schema_version: 'virconnect.direct-forward-batch/v1', batch_id: id, ...progress }
}
