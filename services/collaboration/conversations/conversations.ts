import type { Change, ChangeLog } from '../../changes/change-log.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Friendship } from '../people/friendships.ts'

export interface Conversation {
  kind: 'direct' | 'group'
  id: string
}

/** One account's place in one conversation. Whatever takes one can rely on the right having been checked. */
export interface Member {
  conversation: Conversation
  id: string
  position: number
  accountId: number
  role: 'owner' | 'member'
  /** When anything last changed that the member's list shows of the conversation. */
  changedAt: number
}

interface ConversationDetails {
  name: string | null
  friendshipId: string | null
  latestSequence: number
  /** When it was opened, or last written in. */
  updatedAt: number
}

type MemberRow = Omit<Member, 'conversation'> & { kind: Conversation['kind']; conversationId: string }

const selectMember = `
  SELECT members.id, members.position, account_id AS accountId, role, changed_at AS changedAt, kind,
    conversation_id AS conversationId
  FROM members JOIN conversations ON conversations.id = conversation_id`

export const conversationTables = `
  CREATE TABLE conversations (
    id TEXT PRIMARY KEY, kind TEXT NOT NULL, friendship_id TEXT UNIQUE, name TEXT,
    latest_sequence INTEGER NOT NULL DEFAULT 0, updated_at INTEGER NOT NULL);
  CREATE TABLE members (
    position INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE,
    conversation_id TEXT NOT NULL REFERENCES conversations, account_id INTEGER NOT NULL REFERENCES accounts,
    role TEXT NOT NULL, last_read INTEGER NOT NULL, changed_at INTEGER NOT NULL,
    pinned INTEGER NOT NULL DEFAULT 0, pinned_revision INTEGER NOT NULL DEFAULT 0,
    muted INTEGER NOT NULL DEFAULT 0, muted_revision INTEGER NOT NULL DEFAULT 0,
    remark TEXT NOT NULL DEFAULT '', remark_revision INTEGER NOT NULL DEFAULT 0,
    UNIQUE (conversation_id, account_id));
  CREATE INDEX members_by_account ON members (account_id)`

interface ConversationsDependencies extends RecordDependencies {
  changes: ChangeLog
}

/** Who may read and write where, and who is told of a change. */
export class Conversations {
  constructor(private readonly dependencies: ConversationsDependencies) {}

  /** Returns the friends' conversation, which is opened if they have none. */
  openDirect({ id, accountId, friendId }: Friendship): Member {
    const known = this.findDirect(id, accountId)
    if (known) return known
    const conversation = this.create({ kind: 'direct', id: newId('direct_thread') }, id, null)
    const member = this.addMember(conversation, accountId)
    this.addMember(conversation, friendId)
    this.tellAll(conversation, 'updated')
    return member
  }

  /** Returns its owner, who is alone in it. */
  openGroup(ownerId: number, name: string | null): Member {
    return this.addMember(this.create({ kind: 'group', id: newId('group') }, null, name), ownerId, 'owner')
  }

  /** The newcomer may read what was written before, but none of it is unread. */
  addMember(conversation: Conversation, accountId: number, role: Member['role'] = 'member'): Member {
    const { database, now } = this.dependencies
    database.run(
      'INSERT INTO members (id, conversation_id, account_id, role, last_read, changed_at) VALUES (?, ?, ?, ?, ?, ?)',
      newId('membership'),
      conversation.id,
      accountId,
      role,
      this.details(conversation).latestSequence,
      now(),
    )
    return this.requireMember(conversation.id, accountId)
  }

  /** Either kind of change makes a client empty its caches, so only the one who lost access gets it. */
  removeMember(member: Member, kind: 'removed' | 'permission'): void {
    this.tell(member, kind)
    this.dependencies.database.run('DELETE FROM members WHERE id = ?', member.id)
  }

  details({ id }: Conversation): ConversationDetails {
    const details = this.dependencies.database.find<ConversationDetails>(
      `SELECT name, friendship_id AS friendshipId, latest_sequence AS latestSequence, updated_at AS updatedAt
       FROM conversations WHERE id = ?`,
      id,
    )
    if (!details) throw new Error(`There is no conversation ${id}`)
    return details
  }

  /** Returns the sequence number for a message that is sent at this time. */
  advance({ id }: Conversation, sentAt: number): number {
    return this.dependencies.database.figure(
      'UPDATE conversations SET latest_sequence = latest_sequence + 1, updated_at = ? WHERE id = ? RETURNING latest_sequence',
      sentAt,
      id,
    )
  }

  /** A stranger can't tell from the refusal whether the conversation exists. */
  requireMember(conversationId: string, accountId: number): Member {
    const member = this.findMember(conversationId, accountId)
    if (!member) throw new HttpRefusal(403, 'CONVERSATION_FORBIDDEN', '你不在这个会话中。')
    return member
  }

  findMember(conversationId: string, accountId: number): Member | undefined {
    return this.select('conversation_id = ? AND account_id = ?', conversationId, accountId)[0]
  }

  findDirect(friendshipId: string, accountId: number): Member | undefined {
    return this.select('friendship_id = ? AND account_id = ?', friendshipId, accountId)[0]
  }

  /** In the order in which they joined. */
  membersOf({ id }: Conversation): Member[] {
    return this.select('conversation_id = ? ORDER BY members.position', id)
  }

  membershipsOf(accountId: number, kind: Conversation['kind']): Member[] {
    return this.select('account_id = ? AND kind = ?', accountId, kind)
  }

  sharedGroupIds(oneId: number, otherId: number): string[] {
    const groupIds = this.membershipsOf(oneId, 'group').map(({ conversation }) => conversation.id)
    return groupIds.filter(id => this.findMember(id, otherId))
  }

  /** `updated` with a message raises a desktop notice, so only a new message is told that way. */
  tell({ id, conversation, accountId }: Member, kind: Change['change_kind'], messageId?: string): void {
    const { database, changes, now } = this.dependencies
    database.run('UPDATE members SET changed_at = ? WHERE id = ?', now(), id)
    const entity = { entity_type: conversation.kind, entity_id: conversation.id }
    changes.publish(accountId, 'collaboration', { ...entity, change_kind: kind, message_id: messageId })
  }

  tellAll(conversation: Conversation, kind: 'updated' | 'recalled', messageId?: string): void {
    for (const member of this.membersOf(conversation)) this.tell(member, kind, messageId)
  }

  private create(conversation: Conversation, friendshipId: string | null, name: string | null): Conversation {
    const { database, now } = this.dependencies
    const sql = 'INSERT INTO conversations (id, kind, friendship_id, name, updated_at) VALUES (?, ?, ?, ?, ?)'
    database.run(sql, conversation.id, conversation.kind, friendshipId, name, now())
    return conversation
  }

  private select(condition: string, ...values: (string | number)[]): Member[] {
    return this.dependencies.database
      .all<MemberRow>(`${selectMember} WHERE ${condition}`, ...values)
      .map(({ kind, conversationId, ...member }) => ({ ...member, conversation: { kind, id: conversationId } }))
  }
}
