/*
 * Turns friend requests and notices into one sorted list of events with ready texts. It is a pure
 * function of its two inputs, and a request takes precedence over the notice that announces it.
 */
import type { CollaborationNotification, FriendRequest } from '../../../common/collaboration/index.ts'
import { compareText } from '../inbox/list-rules.ts'

export interface NotificationEvent {
  id: string
  time: string
  text: string
  /** Absent for a notice. */
  request?: FriendRequest
}

const notificationTypeTexts = new Map([
  ['mention', '有人在群聊中提及你'],
  ['group_member_added', '你已加入研究群'],
  ['friend_request', '收到一条好友申请'],
])

/** These stand in their conversations. */
const unlistedTypes = ['direct_message', 'share_received']

export const requestKey = (request: FriendRequest) => request.friend_request_id

/** The newest first. A notice about a request that is listed itself is left out. */
export function notificationEvents(
  notices: CollaborationNotification[],
  requests: FriendRequest[],
): NotificationEvent[] {
  const requestIds = new Set(requests.map(requestKey))
  // A notice of a friend request whose id isn't among the loaded requests stays, as nothing else
  // would show it.
  const isListed = ({ notification_type: type, resource_id }: CollaborationNotification) =>
    !unlistedTypes.includes(type) && !(type === 'friend_request' && requestIds.has(resource_id ?? ''))
  // Equal times are ordered by id, so that the rows don't change places between polls. A type
  // without a text of its own gets the general one.
  return [
    ...requests.map(request => ({
      id: request.friend_request_id,
      time: request.created_at,
      text: `${request.peer_display_name ?? ''} 申请添加你为好友`,
      request,
    })),
    ...notices.filter(isListed).map(notice => ({
      id: notice.notification_id,
      time: notice.created_at,
      text: notificationTypeTexts.get(notice.notification_type) ?? '收到一条系统通知',
    })),
  ].sort((a, b) => compareText(b.time, a.time) || compareText(a.id, b.id))
}
