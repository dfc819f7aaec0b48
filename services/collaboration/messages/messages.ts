/*
 * Stores the messages of all conversations and decides what a member may read and recall. Reading
 * takes a Member and stays within that member's conversation; requireReader finds the Member when
 * a route knows only the message. send and import both write through append, which takes the next
 * sequence number, inserts the row and binds the files, but import tells nobody. A recall empties
 * the row instead of deleting it, so the numbering keeps no gaps.
 */
import { HttpRefusal } from '../../http/http-refusal.ts'
import { minuteMs } from '../../store/durations.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Conversation, Conversations, Member } from '../conversations/conversations.ts'
import type { Attachments } from '../files/attachments.ts'
import type { Notifications } from '../people/notifications.ts'
import { type Content, type Part, storedForm } from './content.ts'

/** Who first wrote a forwarded message, and when. */
export interface Origin {
  author: string
  sentAt: number
}

export interface Message {
  id: string
  conversation: Conversation
  /**
   * Counts within the conversation. messagePage works out its page ends from it, so a gap would
   * make pages come out short.
   */
  sequence: number
  senderId: number
  form: 'text' | 'file' | 'composed' | 'card'
  /** What is searched and quoted: the text, the name of the file, the title of the share, or a line for all parts. */
  text: string
  parts: Part[]
  /**
   * May name a message that has since been recalled; its row is still there to be read.
   */
  replyTo: string | null
  sentAt: number
  recalledAt: number | null
  /** The share that a card opens. */
  deliveryId: string | null
  forwardedFrom: Origin | null
}

export type NewMessage = Content & {
  replyTo?: string
  mentionedIds?: number[]
  sentAt?: number
  deliveryId?: string
  forwardedFrom?: Origin
}

/**
 * Both columns hold JSON text. Without an origin, forwardedFrom is the text 'null', so it can be
 * parsed like any other value.
 */
type MessageRow = Omit<Message, 'conversation' | 'parts' | 'forwardedFrom'> & { parts: string; forwardedFrom: string }

const recallWindowMs = 10 * minuteMs

const selectMessage = `
  SELECT id, sequence, sender_id AS senderId, form, text, parts, reply_to AS replyTo, sent_at AS sentAt,
    recalled_at AS recalledAt, delivery_id AS deliveryId, forwarded_from AS forwardedFrom
  FROM messages WHERE conversation_id = ?`

export const messageTables = `
  CREATE TABLE messages (
    id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL REFERENCES conversations, sequence INTEGER NOT NULL,
    sender_id INTEGER NOT NULL REFERENCES accounts, form TEXT NOT NULL, text TEXT NOT NULL, parts TEXT NOT NULL,
    reply_to TEXT, sent_at INTEGER NOT NULL, recalled_at INTEGER, delivery_id TEXT, forwarded_from TEXT NOT NULL,
    UNIQUE (conversation_id, sequence))`

interface MessagesDependencies extends RecordDependencies {
  attachments: Attachments
  conversations: Conversations
  notifications: Notifications
}

export class Messages {
  constructor(private readonly dependencies: MessagesDependencies) {}

  /** Returns the id of the message. */
  send(sender: Member, message: NewMessage): string {
    const { conversations, notifications, noteEffect } = this.dependencies
    // Has to come first: the mention and the notice carry the new id, and a message that fails to
    // be written is announced to nobody.
    const id = this.append(sender, message)
    notifications.mention(sender, message.mentionedIds ?? [], id)
    conversations.tellAll(sender.conversation, 'updated', id)
    noteEffect({ name: 'message.sent', accountId: sender.accountId, detail: id })
    return id
  }

  /** Writes a conversation's past in one transaction, and tells nobody. Returns the ids. */
  import(past: Iterable<[sender: Member, message: NewMessage]>): string[] {
    // The iterable is consumed inside the transaction, and sequence numbers follow its order.
    return this.dependencies.database.transaction(() =>
      Array.from(past, ([sender, message]) => this.append(sender, message)),
    )
  }

  /** Deletes the text, the files, the pin and the discussion. Returns when that happened, also on a repeat. */
  recall(member: Member, id: string): number {
    const { database, attachments, conversations, now } = this.dependencies
    const { senderId, sentAt, recalledAt } = this.read(member, id)
    if (senderId !== member.accountId) throw new HttpRefusal(403, 'MESSAGE_NOT_OWN', '只能撤回自己发送的消息。')
    // Answered before the time limit is checked, so a repeat after ten minutes still returns the
    // first time of recall.
    if (recalledAt !== null) return recalledAt
    const time = now()
    // The limit itself is already too late: a message sent at 12:00:00.000 can be recalled at
    // 12:09:59.999, but not at 12:10:00.000.
    if (time >= sentAt + recallWindowMs) {
      throw new HttpRefusal(409, 'VIRCONNECT_MESSAGE_RECALL_EXPIRED', '消息发送已超过 10 分钟，无法撤回。')
    }
    // Parts and origin become JSON text, since select parses both and the columns don't take NULL.
    // Sender, sequence, form and time of sending stay.
    const emptied = "text = '', parts = '[]', reply_to = NULL, delivery_id = NULL, forwarded_from = 'null'"
    database.run(`UPDATE messages SET ${emptied}, recalled_at = ? WHERE id = ?`, time, id)
    database.run('DELETE FROM message_pins WHERE message_id = ?', id)
    database.run('DELETE FROM comments WHERE message_id = ?', id)
    conversations.tellAll(member.conversation, 'recalled', id)
    attachments.deleteOf(id)
    return time
  }

  /**
   * Undefined also for a message that exists in another conversation.
   */
  find(reader: Member, id: string): Message | undefined {
    return this.select(reader, 'id = ?', id)[0]
  }

  /**
   * Returns recalled messages as well, which quotes and repeated recalls rely on.
   */
  read(reader: Member, id: string): Message {
    const message = this.find(reader, id)
    if (!message) throw messageGone()
    return message
  }

  /** Refuses one that was recalled, too. */
  readStanding(reader: Member, id: string): Message {
    const message = this.read(reader, id)
    if (message.recalledAt !== null) throw messageGone()
    return message
  }

  /** For the routes that name a message without its conversation. */
  requireReader(id: string, accountId: number): Member {
    const sql = 'SELECT conversation_id AS id FROM messages WHERE id = ?'
    // The id is unique across conversations, so it is enough to find the conversation. Whether the
    // account belongs to it is left to requireMember.
    const conversation = this.dependencies.database.find<{ id: string }>(sql, id)
    if (!conversation) throw messageGone()
    return this.dependencies.conversations.requireMember(conversation.id, accountId)
  }

  /** The oldest first. */
  after(reader: Member, sequence: number, count: number): Message[] {
    // The given number is left out: after 8 with a count of 10 come 9 to 18. A count of 0 gives an
    // empty list.
    return this.select(reader, 'sequence > ? ORDER BY sequence LIMIT ?', sequence, count)
  }

  private append(sender: Member, message: NewMessage): string {
    const { database, attachments, conversations, now } = this.dependencies
    const { conversation, accountId } = sender
    const { replyTo = null, sentAt = now(), deliveryId = null, forwardedFrom = null } = message
    const { form, text, parts } = storedForm(message)
    const id = newId(conversation.kind === 'direct' ? 'direct_message' : 'message')
    // The table refuses a second message with the same number in a conversation.
    const sequence = conversations.advance(conversation, sentAt)
    // These nine values fill the columns up to sent_at. The literal NULL in the statement is
    // recalled_at, and the last two are delivery_id and forwarded_from, so the order must match
    // messageTables.
    const row = [id, conversation.id, sequence, accountId, form, text, JSON.stringify(parts), replyTo, sentAt]
    database.run(
      'INSERT INTO messages VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, NULL, ?, ?)',
      ...row,
      deliveryId,
      JSON.stringify(forwardedFrom),
    )
    // The index is the place among all parts, not among the files: after one text, a picture is
    // bound under 1. filesIn counts the same way.
    for (const [index, part] of parts.entries()) if ('attachment' in part) attachments.bind(part.attachment, id, index)
    return id
  }

  /**
   * The condition becomes part of the SQL, so it must be fixed text with values passed through
   * placeholders. The conversation fills the first placeholder, and the given values follow.
   */
  private select({ conversation }: Member, condition: string, ...values: (string | number)[]): Message[] {
    return this.dependencies.database
      .all<MessageRow>(`${selectMessage} AND ${condition}`, conversation.id, ...values)
      .map(row => ({
        ...row,
        conversation,
        parts: JSON.parse(row.parts),
        forwardedFrom: JSON.parse(row.forwardedFrom),
      }))
  }
}

/**
 * The same answer for a message that is unknown, lies in another conversation or was recalled, so
 * a client can't tell these apart.
 */
function messageGone(): HttpRefusal {
  return new HttpRefusal(404, 'MESSAGE_NOT_FOUND', '这条消息已不存在。')
}
