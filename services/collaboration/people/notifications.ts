/*
 * Stores inbox entries that point to another record by its id, and publishes a change to the
 * account for each one added. A mention narrows its list of accounts first and then adds entries
 * the same way as a direct call. Reading goes down from the newest entry, within the bounds that a
 * pager gives.
 */
import type { ChangeLog } from '../../changes/change-log.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Conversations, Member } from '../conversations/conversations.ts'
import type { Page, Pager } from '../paging.ts'

interface Notification {
  position: number
  id: string
  type: 'mention' | 'group_member_added' | 'friend_request'
  /**
   * What this id refers to depends on `type`: a friend request's id for `friend_request`, a
   * message's id for `mention`.
   */
  resourceId: string
  createdAt: number
}

export const notificationTables = `
  CREATE TABLE notifications (
    position INTEGER PRIMARY KEY, id TEXT NOT NULL, account_id INTEGER NOT NULL REFERENCES accounts,
    type TEXT NOT NULL, resource_id TEXT NOT NULL, created_at INTEGER NOT NULL);
  CREATE INDEX notifications_by_reader ON notifications (account_id, position)`

interface NotificationsDependencies extends RecordDependencies {
  changes: ChangeLog
  conversations: Conversations
}

/** What stands in an account's inbox beside its friend requests. */
export class Notifications {
  constructor(private readonly dependencies: NotificationsDependencies) {}

  add(accountId: number, type: Notification['type'], resourceId: string): void {
    const { database, changes, now } = this.dependencies
    const id = newId('notification')
    const sql = 'INSERT INTO notifications (id, account_id, type, resource_id, created_at) VALUES (?, ?, ?, ?, ?)'
    database.run(sql, id, accountId, type, resourceId, now())
    changes.publish(accountId, 'collaboration', { entity_type: 'notification', entity_id: id, change_kind: 'updated' })
  }

  /** Whoever has left the group since the text was written is passed over. */
  mention({ conversation, accountId: authorId }: Member, accountIds: number[], messageId: string): void {
    if (conversation.kind !== 'group') return
    // The set keeps an account named twice from getting two entries. With ids 7, 7 and 9 written
    // by 9, and both still members, just 7 gets one.
    for (const accountId of new Set(accountIds)) {
      const isMember = this.dependencies.conversations.findMember(conversation.id, accountId) !== undefined
      if (isMember && accountId !== authorId) this.add(accountId, 'mention', messageId)
    }
  }

  page(accountId: number, pager: Pager): Page<Notification> {
    // The bound is a position rather than an offset, so entries that arrive between two reads,
    // which get higher positions, do not shift the next page.
    const rows = this.dependencies.database.all<Notification>(
      `SELECT position, id, type, resource_id AS resourceId, created_at AS createdAt FROM notifications
       WHERE account_id = ? AND position < ? ORDER BY position DESC LIMIT ?`,
      accountId,
      pager.below,
      pager.limit,
    )
    return pager.cut(rows, ({ position }) => [position])
  }
}
