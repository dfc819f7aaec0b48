/*
 * Rules for merging, ordering and patching the conversation and friend lists. None of these
 * functions changes its arguments, and the patching ones return the same object when there is
 * nothing to change, so callers can compare by identity. Times are compared as text, which puts
 * ISO times of one format in the order of time.
 */
import {
  type CollaborationFriend,
  type DirectConversation,
  friendAvatarPath,
} from '../../../common/collaboration/index.ts'
import { firstValidIso } from '../parts/times.ts'
import type { ConversationPin } from '../service/pins.ts'

/** The first entry of each key wins. */
export function mergeUniqueBy<Item>(first: Item[], second: Item[], keyOf: (item: Item) => string): Item[] {
  const byKey = new Map<string, Item>()
  for (const item of [...first, ...second]) {
    const key = keyOf(item)
    // Without this test a later item would replace the value, as it does in `mergeByKey`.
    if (!byKey.has(key)) byKey.set(key, item)
  }
  return [...byKey.values()]
}

/** An entry keeps its first place and takes its last value. */
export function mergeByKey<Item>(known: Item[], more: Item[], keyOf: (item: Item) => string): Item[] {
  // A `Map` keeps the position of a key that is set again: known `[a1, b1]` and more `[a2, c1]`
  // give `[a2, b1, c1]`.
  return [...new Map([...known, ...more].map(item => [keyOf(item), item])).values()]
}

export const friendKey = (friend: Pick<CollaborationFriend, 'friendship_id'>) => friend.friendship_id
export const threadKey = (conversation: DirectConversation) => conversation.thread_id

/**
 * Gives 1, 0 or -1 by code units, not by the user's language, so the order is the same on every
 * computer.
 */
export function compareText(one: string, other: string): number {
  return Number(one > other) - Number(one < other)
}

export function sortThreadsByUpdate(conversations: DirectConversation[]): DirectConversation[] {
  // Latest first. The thread id settles equal times and keeps the order fixed.
  return conversations.toSorted(
    (a, b) => compareText(b.updated_at, a.updated_at) || compareText(b.thread_id, a.thread_id),
  )
}

export function listedTime({
  updated_at,
  last_message,
}: Pick<DirectConversation, 'updated_at' | 'last_message'>): string {
  return firstValidIso(updated_at, last_message?.created_at)
}

type Pinnable = Pick<DirectConversation, 'pinned' | 'pin_revision'>

/** An answer that was on its way while the user pinned must not undo that. */
export function withPin<Entry extends Pinnable>(
  entry: Entry,
  pin: Omit<ConversationPin, 'conversation_id'> | undefined,
): Entry {
  // An entry at revision 5 ignores a pin of revision 4. At equal revisions the pin's value is
  // taken. An entry without a revision counts as 0.
  if (!pin || pin.revision < (entry.pin_revision ?? 0)) return entry
  const isSame = pin.pinned === entry.pinned && pin.revision === entry.pin_revision
  return isSame ? entry : { ...entry, pinned: pin.pinned, pin_revision: pin.revision }
}

export function pinOf(entry: Pinnable | undefined) {
  // Missing fields become `false` and 0, the same defaults that `withPin` and the sorting assume.
  // No entry gives `undefined`.
  return entry && { pinned: entry.pinned === true, revision: entry.pin_revision ?? 0 }
}

/** The list shows a conversation's last message, so a recalled one must leave it too. */
export function withoutRecalled<Entry extends Pick<DirectConversation, 'last_message'>>(
  entry: Entry,
  messageId: string,
): Entry {
  const { last_message: last } = entry
  if (last?.message_id !== messageId) return entry
  // Only the content goes. The id and the time stay, so the conversation keeps its place in the
  // list.
  return { ...entry, last_message: { ...last, message_type: 'recalled', body: null, file_name: null } }
}

/** Everybody who can be written to and matches the search: pinned first, then the latest conversations, then by name. */
export function friendRows(
  friends: CollaborationFriend[],
  conversations: DirectConversation[],
  search: string,
): CollaborationFriend[] {
  const byFriendship = new Map(conversations.map(conversation => [conversation.friendship_id, conversation]))
  // People with a conversation who may be missing among the friends, brought into the friends'
  // shape so that both can be merged.
  const peers = conversations.map(({ friendship_id, peer_principal_id, peer_display_name }) => ({
    friendship_id,
    principal_id: peer_principal_id,
    display_name: peer_display_name,
    origin: 'direct',
  }))
  const wanted = search.trim().toLocaleLowerCase()

  function compare(one: CollaborationFriend, other: CollaborationFriend): number {
    const a = byFriendship.get(one.friendship_id)
    const b = byFriendship.get(other.friendship_id)
    // Whoever has no conversation comes after those who have one. Names decide only when both have
    // none.
    if (!a || !b) return Number(!a) - Number(!b) || one.display_name.localeCompare(other.display_name)
    const byPin = Number(b.pinned === true) - Number(a.pinned === true)
    return byPin || compareText(listedTime(b), listedTime(a)) || compareText(b.thread_id, a.thread_id)
  }

  // The friends come first in the merge, so a friend's own record wins over the one made from the
  // conversation.
  return mergeUniqueBy<CollaborationFriend>(friends, peers, friendKey)
    .filter(friend => friend.display_name.toLocaleLowerCase().includes(wanted))
    .map(friend => ({
      ...friend,
      avatar_path:
        friend.avatar_path ||
        byFriendship.get(friend.friendship_id)?.peer_avatar_path ||
        friendAvatarPath(friend.principal_id, friend.friendship_id),
    }))
    .sort(compare)
}
