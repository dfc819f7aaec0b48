/*
 * Stores conversations, their members and their messages, and tells the members what happens
 * through the change log. Sending, recalling, marking as read and muting write to the database
 * first and publish afterwards, so a reader woken by the change finds the new state. The questions
 * about unread messages, muting and acquaintance are answered from the same tables. Reading a
 * message's context or the muted flag requires membership.
 */
import type { Change, ChangeLog } from '../changes/change-log.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId } from '../store/tokens.ts'

export interface Conversation {
  kind: 'direct' | 'group'
  id: string
}

interface Message {
  id: string
  senderId: number
  text: string
  sentAt: number
  /**
   * SQLite has no booleans: 0 or 1.
   */
  recalled: number
}

interface DirectConversation {
  position: number
  id: string
  friendshipId: string
  peerId: number
  updatedAt: number
}

/**
 * The message itself comes on top, so a context has at most 21 messages.
 */
const contextMessagesEachSide = 10
/**
 * Bind the conversation first, then the account, after any values that stand earlier in the
 * statement.
 */
const thisMember = 'WHERE conversation_id = ? AND account_id = ?'

/**
 * A friendship id marks a direct conversation; groups have null there. Message sequences run
 * through all conversations together, which the read marks rely on.
 */
export const conversationTables = `
  CREATE TABLE conversations (
    position INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, friendship_id TEXT, updated_at INTEGER NOT NULL);
  CREATE TABLE members (
    conversation_id TEXT NOT NULL REFERENCES conversations (id), account_id INTEGER NOT NULL REFERENCES accounts,
    muted INTEGER NOT NULL DEFAULT 0, last_read INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (conversation_id, account_id));
  CREATE TABLE messages (
    sequence INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE,
    conversation_id TEXT NOT NULL REFERENCES conversations (id), sender_id INTEGER NOT NULL REFERENCES accounts,
    text TEXT NOT NULL, sent_at INTEGER NOT NULL, recalled INTEGER NOT NULL DEFAULT 0)`

interface ConversationsDependencies extends RecordDependencies {
  changes: ChangeLog
}

/** As much of the messenger as desktop notices need: who talks with whom, what is unread, what is muted. */
export class Conversations {
  constructor(private readonly dependencies: ConversationsDependencies) {}

  /** Makes two accounts friends and opens their conversation. */
  openDirect(oneId: number, otherId: number): Conversation {
    return this.open({ kind: 'direct', id: newId('direct_thread') }, [oneId, otherId], newId('friendship'))
  }

  openGroup(memberIds: number[]): Conversation {
    return this.open({ kind: 'group', id: newId('group') }, memberIds, null)
  }

  /** Returns the id of the message. */
  send(conversation: Conversation, senderId: number, text: string, sentAt = this.dependencies.now()): string {
    const { database } = this.dependencies
    // The prefix of the id depends on the kind, as the address schemas expect.
    const id = newId(conversation.kind === 'direct' ? 'direct_message' : 'message')
    const sql = 'INSERT INTO messages (id, conversation_id, sender_id, text, sent_at) VALUES (?, ?, ?, ?, ?)'
    database.run(sql, id, conversation.id, senderId, text, sentAt)
    database.run('UPDATE conversations SET updated_at = ? WHERE id = ?', sentAt, conversation.id)
    // The sender is a member too and gets the change as well, so the account's other devices can
    // learn of it.
    this.tell(this.memberIds(conversation.id), conversation, 'updated', id)
    return id
  }

  recall(conversation: Conversation, messageId: string): void {
    // The row stays, with its text emptied, so the message keeps its place among its neighbours.
    // The unread count leaves it out.
    this.dependencies.database.run("UPDATE messages SET recalled = 1, text = '' WHERE id = ?", messageId)
    this.tell(this.memberIds(conversation.id), conversation, 'recalled', messageId)
  }

  markRead(conversation: Conversation, accountId: number): void {
    // Takes the newest sequence of any conversation, not just this one. That is enough, since a
    // later message gets a higher number: with 5 the last here and 6 elsewhere, the mark becomes 6
    // and the next message, 7, is unread. The coalesce covers an empty table, where max gives null
    // and the column refuses it.
    const sql = `UPDATE members SET last_read = (SELECT coalesce(max(sequence), 0) FROM messages) ${thisMember}`
    this.dependencies.database.run(sql, conversation.id, accountId)
    // Reading and muting are private to one member, so the others aren't told.
    this.tell([accountId], conversation, 'read')
  }

  setMuted(conversation: Conversation, accountId: number, muted: boolean): void {
    this.dependencies.database.run(
      `UPDATE members SET muted = ? ${thisMember}`,
      Number(muted),
      conversation.id,
      accountId,
    )
    this.tell([accountId], conversation, 'preference')
  }

  isMuted(conversationId: string, accountId: number): boolean {
    // Turns a stranger away with a 404 before the flag is read, so that "not a member" isn't
    // mistaken for "not muted".
    this.requireMember(conversationId, accountId)
    return this.dependencies.database.figure(`SELECT muted FROM members ${thisMember}`, conversationId, accountId) === 1
  }

  isMember(conversationId: string, accountId: number): boolean {
    return this.memberIds(conversationId).includes(accountId)
  }

  /** Whether two accounts share a conversation; with `through`, that friendship or group. */
  knowEachOther(oneId: number, otherId: number, through?: string): boolean {
    // Joining the members twice leaves the conversations in which both accounts take part.
    const shared = this.dependencies.database.all<{ id: string; friendshipId: string | null }>(
      `SELECT id, friendship_id AS friendshipId FROM conversations
       JOIN members one ON one.conversation_id = id AND one.account_id = ?
       JOIN members other ON other.conversation_id = id AND other.account_id = ?`,
      oneId,
      otherId,
    )
    // A friendship id and a conversation id are both accepted as `through`. Without shared
    // conversations the answer is false in either case.
    return shared.some(({ id, friendshipId }) => through === undefined || through === id || through === friendshipId)
  }

  unreadTotal(accountId: number): number {
    // Counts over all the account's conversations, muted ones included. With last_read 6 and
    // messages 5, 7, 8 and 9, of which 8 is the account's own and 9 is recalled, only 7 counts.
    return this.dependencies.database.figure(
      `SELECT count(*) FROM members JOIN messages USING (conversation_id)
       WHERE account_id = ? AND sender_id != account_id AND sequence > last_read AND NOT recalled`,
      accountId,
    )
  }

  /** A message among its neighbours. */
  context(conversationId: string, messageId: string, readerId: number): Message[] {
    this.requireMember(conversationId, readerId)
    const messages = this.dependencies.database.all<Message>(
      `SELECT id, sender_id AS senderId, text, sent_at AS sentAt, recalled FROM messages
       WHERE conversation_id = ? ORDER BY sequence`,
      conversationId,
    )
    // The search runs within this conversation, so the id of a message from another one gives the
    // 404 below.
    const index = messages.findIndex(({ id }) => id === messageId)
    if (index < 0) throw new HttpRefusal(404, 'MESSAGE_NOT_FOUND', '这条消息已不存在。')
    // The lower bound is held at 0 because slice counts a negative start from the end. For index 3
    // it returns 0 to 13, as far as they exist; for index 30, 20 to 40.
    return messages.slice(Math.max(0, index - contextMessagesEachSide), index + contextMessagesEachSide + 1)
  }

  /** In the order in which they were opened, which a new message can't change between two pages. */
  directOf(accountId: number): DirectConversation[] {
    // Yields one row for each other member, hence one per conversation while a direct one has two
    // members.
    return this.dependencies.database.all(
      `SELECT position, id, friendship_id AS friendshipId, peer.account_id AS peerId, updated_at AS updatedAt
       FROM conversations
       JOIN members own ON own.conversation_id = id AND own.account_id = ?
       JOIN members peer ON peer.conversation_id = id AND peer.account_id != own.account_id
       WHERE friendship_id IS NOT NULL ORDER BY position`,
      accountId,
    )
  }

  private open(conversation: Conversation, memberIds: number[], friendshipId: string | null): Conversation {
    const { database, now } = this.dependencies
    const sql = 'INSERT INTO conversations (id, friendship_id, updated_at) VALUES (?, ?, ?)'
    // The conversation goes in before its members, whose rows refer to it. No change is published
    // for the opening.
    database.run(sql, conversation.id, friendshipId, now())
    for (const accountId of memberIds) {
      database.run('INSERT INTO members (conversation_id, account_id) VALUES (?, ?)', conversation.id, accountId)
    }
    return conversation
  }

  private requireMember(conversationId: string, accountId: number): void {
    // A conversation that doesn't exist has no members, so it gets the same answer as one that the
    // account isn't in.
    if (!this.isMember(conversationId, accountId)) throw new HttpRefusal(404, 'CONVERSATION_NOT_FOUND', '会话不存在。')
  }

  private memberIds(conversationId: string): number[] {
    const sql = 'SELECT account_id AS id FROM members WHERE conversation_id = ?'
    return this.dependencies.database.all<{ id: number }>(sql, conversationId).map(({ id }) => id)
  }

  private tell(accountIds: number[], { kind, id }: Conversation, what: Change['change_kind'], messageId?: string) {
    const change = { entity_type: kind, entity_id: id, change_kind: what, message_id: messageId }
    // Each account has its own log, so the change is written once per account.
    for (const accountId of accountIds) this.dependencies.changes.publish(accountId, 'collaboration', change)
  }
}
