/*
 * Stores the comments of all messages in one table and tells the conversation when one is added.
 * Each query is bound to one message, so a comment is found only together with the message it
 * belongs to. Callers pass a Message they have already loaded for a member, since nothing here
 * looks at who may read it.
 */
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Conversations, Member } from '../conversations/conversations.ts'
import type { Page, Pager } from '../paging.ts'
import type { Notifications } from '../people/notifications.ts'
import type { Message } from './messages.ts'

export interface Comment {
  /**
   * Assigned by the database and higher than that of the comments already there. It decides the
   * order and the page bounds; createdAt doesn't, as a caller may set it.
   */
  position: number
  id: string
  messageId: string
  authorId: number
  parentId: string | null
  text: string
  createdAt: number
}

interface NewComment {
  text: string
  parentId?: string | null
  mentionedIds?: number[]
  createdAt?: number
}

const selectComment = `
  SELECT position, id, message_id AS messageId, author_id AS authorId, parent_id AS parentId, text,
    created_at AS createdAt
  FROM comments WHERE message_id = ?`

export const commentTables = `
  CREATE TABLE comments (
    position INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, message_id TEXT NOT NULL REFERENCES messages,
    author_id INTEGER NOT NULL REFERENCES accounts, parent_id TEXT, text TEXT NOT NULL, created_at INTEGER NOT NULL);
  CREATE INDEX comments_by_message ON comments (message_id, position)`

interface CommentsDependencies extends RecordDependencies {
  conversations: Conversations
  notifications: Notifications
}

/** The discussion under a message of a group. */
export class Comments {
  constructor(private readonly dependencies: CommentsDependencies) {}

  /** Returns the id of the comment. */
  post(author: Member, message: Message, comment: NewComment): string {
    const { database, conversations, notifications, noteEffect, now } = this.dependencies
    const { text, parentId = null, mentionedIds = [], createdAt = now() } = comment
    // A parent that is missing or lies under another message is refused before anything is
    // written. The column has no foreign key, so this check alone keeps a reply within its
    // discussion.
    if (parentId) this.read(message, parentId)
    const id = newId('comment')
    // The NULL lets SQLite assign the position. The other values follow the column order of
    // commentTables.
    const sql = 'INSERT INTO comments VALUES (NULL, ?, ?, ?, ?, ?, ?)'
    database.run(sql, id, message.id, author.accountId, parentId, text, createdAt)
    notifications.mention(author, mentionedIds, message.id)
    conversations.tellAll(author.conversation, 'updated')
    noteEffect({ name: 'comment.posted', accountId: author.accountId })
    return id
  }

  read(message: Message, id: string): Comment {
    const comment = this.dependencies.database.find<Comment>(`${selectComment} AND id = ?`, message.id, id)
    if (!comment) throw new HttpRefusal(404, 'COMMENT_NOT_FOUND', '这条评论已不存在。')
    return comment
  }

  /** The pages lead into the past; within one, the oldest comes first. */
  page(message: Message, pager: Pager): Page<Comment> {
    // Descending order makes LIMIT keep the comments nearest to the cursor. Of three comments with
    // a page size of 2, the first page holds the second and third, and its cursor leads to the
    // first.
    const sql = `${selectComment} AND position < ? ORDER BY position DESC LIMIT ?`
    const rows = this.dependencies.database.all<Comment>(sql, message.id, pager.below, pager.limit)
    const page = pager.cut(rows, ({ position }) => [position])
    // The page is cut while the newest row is still first, and turned round only afterwards.
    return { ...page, items: page.items.toReversed() }
  }

  /**
   * Without comments the count is 0 and latest is undefined.
   */
  overview({ id }: Message): { count: number; latest?: Comment } {
    const { database } = this.dependencies
    return {
      count: database.figure('SELECT count(*) FROM comments WHERE message_id = ?', id),
      latest: database.find(`${selectComment} ORDER BY position DESC LIMIT 1`, id),
    }
  }
}
