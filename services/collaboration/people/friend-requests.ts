/*
 * Keeps friend requests as rows that leave `pending` once, for `accepted` or `rejected`. Sending
 * first rules out oneself, an existing friend and a request waiting the other way, then reuses the
 * waiting row or inserts one. Answering updates the row and, on acceptance, has the friendship
 * begun. Both publish a change to the two sides, and a new request also lands in the recipient's
 * notifications. An answered row stays in the table, so the lists for either direction include it.
 */
import type { ChangeLog } from '../../changes/change-log.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import type { Friendships } from './friendships.ts'
import type { Notifications } from './notifications.ts'

export interface FriendRequest {
  position: number
  id: string
  senderId: number
  recipientId: number
  status: 'pending' | 'accepted' | 'rejected'
  createdAt: number
}

export type Direction = 'incoming' | 'outgoing'

/**
 * The aliases give rows the field names of `FriendRequest`. Each reader appends its own WHERE
 * clause, so this text must not end in one.
 */
const selectRequest = `
  SELECT position, id, sender_id AS senderId, recipient_id AS recipientId, status, created_at AS createdAt
  FROM friend_requests`

export const friendRequestTables = `
  CREATE TABLE friend_requests (
    position INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, sender_id INTEGER NOT NULL REFERENCES accounts,
    recipient_id INTEGER NOT NULL REFERENCES accounts, status TEXT NOT NULL DEFAULT 'pending',
    created_at INTEGER NOT NULL);
  CREATE INDEX friend_requests_by_sender ON friend_requests (sender_id);
  CREATE INDEX friend_requests_by_recipient ON friend_requests (recipient_id)`

interface FriendRequestsDependencies extends RecordDependencies {
  changes: ChangeLog
  friendships: Friendships
  notifications: Notifications
}

export class FriendRequests {
  constructor(private readonly dependencies: FriendRequestsDependencies) {}

  /** Asking again while the first request waits returns that one. */
  send(senderId: number, recipientId: number): FriendRequest {
    const { friendships } = this.dependencies
    if (senderId === recipientId) throw new HttpRefusal(422, 'FRIEND_IS_SELF', '不能添加自己为好友。')
    if (friendships.findBetween(senderId, recipientId))
      throw new HttpRefusal(409, 'ALREADY_FRIENDS', '你们已经是好友。')
    // The arguments are swapped on purpose: this looks for a request from the other person.
    // Without it, two opposite requests could wait at once.
    if (this.findPending(recipientId, senderId)) {
      throw new HttpRefusal(409, 'FRIEND_REQUEST_WAITING', '对方已向你发送好友申请，请在「消息」中处理。')
    }
    // A rejected request does not match here, so asking again after a rejection inserts a new row.
    return this.findPending(senderId, recipientId) ?? this.create(senderId, recipientId)
  }

  /** Giving the same answer again changes nothing: a client whose first try got no reply uses a new key. */
  answer(id: string, recipientId: number, status: 'accepted' | 'rejected'): FriendRequest {
    const { database, friendships } = this.dependencies
    const request = this.read(id)
    // The sender and outsiders get the same 404 as for an unknown id, so the reply does not reveal
    // that the request exists.
    if (request.recipientId !== recipientId) throw notFound()
    // This has to precede the `pending` test, or a repeated accept would end in the 409 below.
    if (request.status === status) return request
    if (request.status !== 'pending')
      throw new HttpRefusal(409, 'FRIEND_REQUEST_ANSWERED', '这条好友申请已经处理过了。')
    database.run('UPDATE friend_requests SET status = ? WHERE id = ?', status, id)
    if (status === 'accepted') friendships.begin(recipientId, request.senderId)
    this.publish(request)
    // `request` was read before the UPDATE and still says `pending`, so the new status is laid
    // over it.
    return { ...request, status }
  }

  read(id: string): FriendRequest {
    const request = this.dependencies.database.find<FriendRequest>(`${selectRequest} WHERE id = ?`, id)
    if (!request) throw notFound()
    return request
  }

  of(accountId: number, direction: Direction): FriendRequest[] {
    // A column name cannot be bound as a parameter, so it is picked from two fixed names.
    const side = direction === 'incoming' ? 'recipient_id' : 'sender_id'
    return this.dependencies.database.all(`${selectRequest} WHERE ${side} = ?`, accountId)
  }

  private create(senderId: number, recipientId: number): FriendRequest {
    const { database, notifications, noteEffect, now } = this.dependencies
    const id = newId('friend_request')
    const sql = 'INSERT INTO friend_requests (id, sender_id, recipient_id, created_at) VALUES (?, ?, ?, ?)'
    database.run(sql, id, senderId, recipientId, now())
    notifications.add(recipientId, 'friend_request', id)
    // Reading the row back supplies `position` and the default status, which the database fills
    // in.
    const request = this.read(id)
    this.publish(request)
    noteEffect({ name: 'friend-request.sent', accountId: senderId })
    return request
  }

  private findPending(senderId: number, recipientId: number): FriendRequest | undefined {
    const sql = `${selectRequest} WHERE sender_id = ? AND recipient_id = ? AND status = 'pending'`
    return this.dependencies.database.find(sql, senderId, recipientId)
  }

  private publish({ id, senderId, recipientId }: FriendRequest): void {
    const change = { entity_type: 'friend_request', entity_id: id, change_kind: 'updated' } as const
    for (const side of [senderId, recipientId]) this.dependencies.changes.publish(side, 'collaboration', change)
  }
}

function notFound(): HttpRefusal {
  return new HttpRefusal(404, 'FRIEND_REQUEST_NOT_FOUND', '这条好友申请不存在。')
}
