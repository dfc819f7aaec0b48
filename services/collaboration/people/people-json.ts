/*
 * Shapes accounts, friendships and friend requests into the JSON that the routes reply with.
 * Friends and request peers share one way of describing a person, whose avatar path can carry the
 * id that lets the reader see it. The two page functions take an account's whole list and leave
 * the cutting to a pager, and requests are turned into JSON after that cut.
 */
import { isoTime } from '../../store/durations.ts'
import { base } from '../addresses.ts'
import { anyContains, mapPage, type PageQuery, Pager } from '../paging.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import type { Direction, FriendRequest } from './friend-requests.ts'
import type { Friendship } from './friendships.ts'

/** @param through The friendship or group by which the reader may see the avatar. */
export function personJson({ accounts, avatars }: MessengerRouteDependencies, accountId: number, through?: string) {
  const { principalId, nickname } = accounts.read(accountId)
  // The part of the id before its first underscore names the query parameter: `friendship_ab`
  // gives `?friendship_id=friendship_ab`. A prefix with an underscore of its own would be cut
  // short.
  const query = through ? `?${through.split('_')[0]}_id=${through}` : ''
  const avatar_path = avatars.findRevision(accountId) ? `${base}/principals/${principalId}/avatar${query}` : null
  return { principal_id: principalId, display_name: nickname, avatar_path }
}

export function friendJson(dependencies: MessengerRouteDependencies, { id, accountId, friendId, origin }: Friendship) {
  const member = dependencies.conversations.findDirect(id, accountId)
  // The remark belongs to the member's preferences, so a friend without a direct conversation gets
  // an empty remark at revision 0.
  const { remark = '', remarkRevision = 0 } = member ? dependencies.preferences.of(member) : {}
  return {
    friendship_id: id,
    ...personJson(dependencies, friendId, id),
    remark,
    remark_revision: remarkRevision,
    origin,
  }
}

export function friendPage(
  dependencies: MessengerRouteDependencies,
  accountId: number,
  query: PageQuery & { query: string },
) {
  // Every friend is turned into JSON before paging because the search also looks at names and
  // remarks, which the friendship row lacks. Filtering after the cut would leave pages short.
  const found = dependencies.friendships
    .of(accountId)
    .map(friendship => ({ position: friendship.position, friend: friendJson(dependencies, friendship) }))
    .filter(({ friend }) => anyContains([friend.display_name, friend.remark], query.query))
  // Negating the position reverses the comparison: positions 3 and 8 become -3 and -8, whereas the
  // request list uses them as they are.
  const page = new Pager(`friends ${accountId}`, query).pick(found, ({ position }) => [-position])
  return mapPage(page, ({ friend }) => friend)
}

export function friendRequestJson(dependencies: MessengerRouteDependencies, request: FriendRequest, readerId: number) {
  // The peer is whichever side is not the reader: for a request from 4 to 9, reader 9 sees 4 and
  // reader 4 sees 9.
  const peerId = request.senderId === readerId ? request.recipientId : request.senderId
  const friendship = dependencies.friendships.findBetween(readerId, peerId)
  // Until the two are friends there is no id to pass, and the reply then gives null in place of
  // the avatar path.
  const peer = personJson(dependencies, peerId, friendship?.id)
  return {
    friend_request_id: request.id,
    peer_display_name: peer.display_name,
    peer_avatar_path: friendship ? peer.avatar_path : null,
    status: request.status,
    created_at: isoTime(request.createdAt),
  }
}

export function friendRequestPage(
  dependencies: MessengerRouteDependencies,
  accountId: number,
  query: PageQuery & { direction: Direction },
) {
  const requests = dependencies.friendRequests.of(accountId, query.direction)
  const page = new Pager(`${query.direction} requests ${accountId}`, query).pick(requests, ({ position }) => [position])
  return mapPage(page, request => friendRequestJson(dependencies, request, accountId))
}
