/*
 * Decides whether a conversation belongs to a given friend, and builds the conversation record
 * that the app keeps for that friend. The predicate gates both the fresh answer and the already
 * known copy, so fields of a stranger's thread are never merged in. The fresh answer wins over the
 * known copy, while the peer's id is taken from the friend.
 */
import type { CollaborationFriend, DirectConversation } from '../../../common/collaboration/index.ts'
import { firstValidIso } from '../parts/times.ts'

/**
 * A missing peer id is tolerated, but one that is present must match; a blank thread id is
 * refused.
 */
export function isConversationWith(conversation: DirectConversation, friend: CollaborationFriend): boolean {
  const { thread_id, friendship_id, peer_principal_id } = conversation
  return (
    thread_id.trim() !== '' &&
    friendship_id === friend.friendship_id &&
    (!peer_principal_id || peer_principal_id === friend.principal_id)
  )
}

/** The service's answer to opening a conversation, refused unless it is the one with this friend. */
export function checkDirectConversationIdentity(
  conversation: DirectConversation,
  friend: CollaborationFriend,
  other?: DirectConversation,
): DirectConversation {
  if (!isConversationWith(conversation, friend)) throw new Error('会话身份校验失败。')
  // A copy of another thread is ignored, not an error.
  const known = other?.thread_id === conversation.thread_id && isConversationWith(other, friend) ? other : undefined
  const merged = { last_message: null, ...known, ...conversation }
  return {
    ...merged,
    peer_principal_id: friend.principal_id,
    peer_display_name: friend.display_name || conversation.peer_display_name || known?.peer_display_name || '联系人',
    peer_avatar_path: conversation.peer_avatar_path || friend.avatar_path || known?.peer_avatar_path,
    updated_at: firstValidIso(conversation.updated_at, known?.updated_at, merged.last_message?.created_at),
  }
}
