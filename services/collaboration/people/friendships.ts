import type { ChangeLog } from '../../changes/change-log.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Conversations } from '../conversations/conversations.ts'

/** A friendship as one of its two sides has it. */
export interface Friendship {
  position: number
  id: string
  accountId: number
  friendId: number
  origin: 'direct' | 'feedback'
}

const selectFriendship = `
  SELECT position, id, account_id AS accountId, friend_id AS friendId, origin FROM friendships WHERE account_id = ?`

export const friendshipTables = `
  CREATE TABLE friendships (
    position INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL, account_id INTEGER NOT NULL REFERENCES accounts,
    friend_id INTEGER NOT NULL REFERENCES accounts, origin TEXT NOT NULL, UNIQUE (account_id, friend_id));
  CREATE INDEX friendships_by_id ON friendships (id)`

interface FriendshipsDependencies extends RecordDependencies {
  changes: ChangeLog
  conversations: Conversations
}

export class Friendships {
  constructor(private readonly dependencies: FriendshipsDependencies) {}

  /** Returns the friendship that the two have already, or a new one. */
  begin(accountId: number, friendId: number, origin: Friendship['origin'] = 'direct'): Friendship {
    const known = this.findBetween(accountId, friendId)
    if (known) return known
    const id = newId('friendship')
    const sql = 'INSERT INTO friendships (id, account_id, friend_id, origin) VALUES (?1, ?2, ?3, ?4), (?1, ?3, ?2, ?4)'
    this.dependencies.database.run(sql, id, accountId, friendId, origin)
    const friendship = this.require(id, accountId)
    if (origin === 'direct') this.publish(friendship)
    return friendship
  }

  /** Both sides lose their conversation. Should they become friends again, they begin a new one. */
  end(friendship: Friendship): void {
    const { database, conversations } = this.dependencies
    for (const accountId of [friendship.accountId, friendship.friendId]) {
      const member = conversations.findDirect(friendship.id, accountId)
      if (member) conversations.removeMember(member, 'removed')
    }
    database.run('DELETE FROM friendships WHERE id = ?', friendship.id)
    this.publish(friendship)
  }

  require(id: string, accountId: number): Friendship {
    const friendship = this.dependencies.database.find<Friendship>(`${selectFriendship} AND id = ?`, accountId, id)
    if (!friendship) throw new HttpRefusal(403, 'FRIENDSHIP_REQUIRED', '你们不是好友。')
    return friendship
  }

  findBetween(accountId: number, friendId: number): Friendship | undefined {
    return this.dependencies.database.find(`${selectFriendship} AND friend_id = ?`, accountId, friendId)
  }

  /** Without the support contact. */
  of(accountId: number): Friendship[] {
    return this.dependencies.database.all(`${selectFriendship} AND origin = 'direct'`, accountId)
  }

  /** After the account has taken another name, which its friends' lists still lack. */
  tellFriends(accountId: number): void {
    for (const friendship of this.of(accountId)) this.publish(friendship, [friendship.friendId])
  }

  // Never `removed`: for anything but a conversation, clients take that to mean all of their conversations.
  private publish({ id, accountId, friendId }: Friendship, readers = [accountId, friendId]): void {
    const change = { entity_type: 'friendship', entity_id: id, change_kind: 'updated' } as const
    for (const reader of readers) this.dependencies.changes.publish(reader, 'collaboration', change)
  }
}
