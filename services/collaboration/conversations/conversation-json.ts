/*
 * Turns conversations into the JSON that the messenger lists show. Direct and group entries each
 * add their own fields to a common part with the last message, the member's preferences and the
 * read marks. Both kinds of page run through one function, which filters the memberships, ranks
 * them and cuts out a page. Everything is described from the point of view of one member, so the
 * same conversation can look different to another.
 */
import { isoTime } from '../../store/durations.ts'
import { messageJson } from '../messages/message-json.ts'
import { anyContains, mapPage, type PageQuery, Pager, type Rank } from '../paging.ts'
import { personJson } from '../people/people-json.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import type { Member } from './conversations.ts'

interface ListQuery extends PageQuery {
  query: string
  updated_after?: string
}

export function directJson(dependencies: MessengerRouteDependencies, member: Member) {
  const { conversations, friendships, capabilities } = dependencies
  // Looked up for this member's account, so that friendId is the other person.
  const friendship = friendships.require(
    conversations.details(member.conversation).friendshipId ?? '',
    member.accountId,
  )
  const peer = personJson(dependencies, friendship.friendId, friendship.id)
  return {
    thread_id: member.conversation.id,
    friendship_id: friendship.id,
    peer_principal_id: peer.principal_id,
    peer_display_name: peer.display_name,
    peer_avatar_path: peer.avatar_path,
    unread_available: capabilities.has('unread_available'),
    ...listEntry(dependencies, member),
  }
}

export function groupJson(dependencies: MessengerRouteDependencies, member: Member) {
  const { conversations, accounts } = dependencies
  const members = conversations.membersOf(member.conversation)
  // Without an owner among the members, owner_principal_id is undefined and drops out of the JSON.
  const owner = members.find(({ role }) => role === 'owner')
  return {
    group_id: member.conversation.id,
    name: conversations.details(member.conversation).name,
    role: member.role,
    owner_principal_id: owner && accounts.read(owner.accountId).principalId,
    member_count: members.length,
    avatar_path: null,
    ...listEntry(dependencies, member),
  }
}

export function memberJson(dependencies: MessengerRouteDependencies, { id, accountId, conversation, role }: Member) {
  return { membership_id: id, ...personJson(dependencies, accountId, conversation.id), role }
}

export function directPage(dependencies: MessengerRouteDependencies, accountId: number, query: ListQuery) {
  const { capabilities, readMarks } = dependencies
  const page = listPage(dependencies, accountId, 'direct', query, member => {
    const item = directJson(dependencies, member)
    // A search by name goes by the peer's display name, as a direct conversation has no name of
    // its own here.
    return { item, name: item.peer_display_name }
  })
  return { ...page, unread_available: capabilities.has('unread_available'), unread_total: readMarks.total(accountId) }
}

export function groupPage(dependencies: MessengerRouteDependencies, accountId: number, query: ListQuery) {
  return listPage(dependencies, accountId, 'group', query, member => {
    // Unlike a peer's name, this one may be null; a search can still match the remark or the
    // messages.
    const item = groupJson(dependencies, member)
    return { item, name: item.name }
  })
}

type ListEntry = ReturnType<typeof listEntry>

function listEntry(dependencies: MessengerRouteDependencies, member: Member) {
  const { conversations, preferences, messages, readMarks } = dependencies
  const { latestSequence, updatedAt } = conversations.details(member.conversation)
  const { pinned, pinnedRevision, muted, remark } = preferences.of(member)
  // Asks for one message after the last but one sequence: with 8 as the latest, the first after 7.
  // If none comes back, last_message is null.
  const [last] = messages.after(member, latestSequence - 1, 1)
  return {
    remark,
    muted,
    pinned,
    pin_revision: pinnedRevision,
    updated_at: isoTime(updatedAt),
    latest_sequence: latestSequence,
    ...readMarks.of(member),
    last_message: last ? messageJson(dependencies, last) : null,
  }
}

/** Pinned ones first, then the latest first. A search also finds a conversation by what was said in it. */
function listPage<Item extends ListEntry>(
  { conversations, history, now }: MessengerRouteDependencies,
  accountId: number,
  kind: 'direct' | 'group',
  query: ListQuery,
  describe: (member: Member) => { item: Item; name: string | null },
) {
  const pager = new Pager(`${kind} conversations ${accountId}`, query)
  // A conversation may change while the later pages are read, so all pages carry the time of the first, as the last
  // figure of the cursor. It lies a millisecond back, since another change may still come within the present one.
  const watermark = pager.after.at(-1) ?? now() - 1
  // Without a date the limit is the epoch, which keeps every conversation changed since 1970.
  const since = query.updated_after ? Date.parse(query.updated_after) : 0
  // The cheap test on the change time comes first, so unchanged conversations are never described.
  // It is strict: a client that sends back a watermark gets what changed after that millisecond,
  // not at it.
  const found = conversations
    .membershipsOf(accountId, kind)
    .filter(member => member.changedAt > since)
    .map(member => ({ member, position: member.position, ...describe(member) }))
    .filter(
      ({ member, item, name }) =>
        anyContains([name, item.remark], query.query) || history.hasMessageWith(member, query.query),
    )
  // The rank is pinned, update time, position, watermark, for example 1, 1700000000000, 12 and the
  // time of the first page. The position separates conversations updated in the same millisecond.
  // The watermark is equal in all rows, so it doesn't affect the order; it must stay last, because
  // it is read back from the end of the cursor.
  const page = pager.pick(found, ({ item, position }) => [...rankOf(item), position, watermark])
  // The member and position served for filtering and ranking and are dropped here, leaving the
  // item.
  return { ...mapPage(page, ({ item }) => item), watermark: isoTime(watermark) }
}

function rankOf({ pinned, updated_at }: ListEntry): Rank {
  // Pinned becomes 1 or 0 and outweighs the time, so an old pinned conversation still ranks above
  // a fresh unpinned one. The time is parsed back from the entry's ISO text.
  return [Number(pinned), Date.parse(updated_at)]
}
