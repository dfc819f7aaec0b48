/*
 * Asks the messenger's service for the unread total, whether a message deserves a notice, and whom
 * a direct conversation is with. All requests go through `read`, on the `BackgroundRequests` of
 * one sign-in. Answers are taken as unknown fields and checked one by one; what doesn't fit mostly
 * counts as nothing found, while a failed request rejects.
 */
import type { ConversationRef, NoticeFriend } from '../../../common/account/index.ts'
import { fieldsOf, isIntegerBetween, isRecord, matches } from '../../../lib/pure/records.ts'
import type { BackgroundRequests } from '../business/background-requests.ts'

interface MessageAddress {
  conversation: ConversationRef
  messageId: string
}

type Fields = Record<string, unknown>

const readTimeoutMs = 20_000
const mostFriendPages = 100
const friendSearchLimitMs = 30_000

/** What the notifier needs to know from the messenger's service. */
export class ConversationReads {
  private ownPrincipalId: string | undefined

  constructor(private readonly requests: BackgroundRequests) {}

  async findUnreadTotal(): Promise<number | undefined> {
    const { available, message_unread_total: total } = await this.read('unread-summary')
    // Undefined means "not known", which the caller can tell apart from a real zero.
    return available === true && isIntegerBetween(total, 0) ? total : undefined
  }

  /** Whether it is somebody else's message, not recalled, in a conversation that is known not to be muted. */
  async deservesNotice(address: MessageAddress): Promise<boolean> {
    const { muted } = await this.read(`${featuresOf(address.conversation)}/preferences`)
    // Only an explicit false goes on. A missing field counts as muted, and the two further
    // requests are saved.
    if (muted !== false) return false
    // Asked once and kept, as the requests belong to a single sign-in. A failed attempt leaves it
    // unset, so the next call asks again.
    this.ownPrincipalId ??= await this.readOwnPrincipalId()
    const message = await this.findMessage(address)
    return message !== undefined && message.sender_principal_id !== this.ownPrincipalId
  }

  /** Nothing for a message that is gone or recalled. */
  async findMessage({ conversation, messageId }: MessageAddress): Promise<Fields | undefined> {
    const context = await this.read(`${featuresOf(conversation)}/messages/${messageId}/context`)
    return itemsOf(context).find(
      item => item.message_id === messageId && !item.recalled && item.message_type !== 'recalled',
    )
  }

  /** The service can't be asked for one conversation, so this pages through those that changed since the message. */
  async findFriend(threadId: string, messageCreatedAt: unknown): Promise<NoticeFriend | undefined> {
    // Uses the monotonic clock, so setting the system time doesn't matter. The limit is only
    // tested between pages: a page begun at 29 seconds may still take its own 20.
    const giveUpAt = performance.now() + friendSearchLimitMs
    // Begins one second early, so a message of 00:00:01 gives 00:00:00.000Z. An unreadable time
    // gives an invalid date, on which `toISOString` would throw; the search then runs without a
    // lower bound.
    const since = new Date(Date.parse(String(messageCreatedAt)) - 1000)
    const updatedAfter = Number.isNaN(since.getTime()) ? undefined : since.toISOString()
    let cursor: string | undefined
    for (let pages = 0; pages < mostFriendPages && performance.now() < giveUpAt; pages++) {
      const query = { page_size: '50', ...(cursor && { cursor }), ...(updatedAfter && { updated_after: updatedAfter }) }
      const page = await this.read(`direct-conversations?${new URLSearchParams(query)}`)
      const conversations = itemsOf(page).filter(item => item.thread_id === threadId)
      const friend = conversations.map(friendOf).find(found => found !== undefined)
      // A cursor that is empty or equal to the one just used also ends the search, since it would
      // bring the same page again.
      if (friend || !page.has_more || !matches(page.next_cursor, /./) || page.next_cursor === cursor) return friend
      cursor = page.next_cursor
    }
    return undefined
  }

  private async readOwnPrincipalId(): Promise<string> {
    const { id } = fieldsOf((await this.read('bootstrap')).principal)
    if (typeof id !== 'string') throw new Error('NOTIFICATION_UNAVAILABLE')
    return id
  }

  private read(route: string): Promise<Fields> {
    return this.requests.json({ method: 'GET', path: `/v1/collaboration/${route}`, timeoutMs: readTimeoutMs })
  }
}

function featuresOf({ kind, id }: ConversationRef): string {
  return `conversation-features/${kind}/${id}`
}

function itemsOf({ items }: Fields): Fields[] {
  return Array.isArray(items) ? items.filter(isRecord) : []
}

/**
 * Undefined without a well-formed friendship id and a principal id, so the search goes on. The
 * name is the remark if it has any text, otherwise the peer's own: an empty remark and "波里斯" give
 * "波里斯".
 */
function friendOf(conversation: Fields): NoticeFriend | undefined {
  const { friendship_id, peer_principal_id, remark, peer_display_name, peer_avatar_path } = conversation
  if (!matches(friendship_id, /^friendship_[a-f0-9]{32}$/) || typeof peer_principal_id !== 'string') return undefined
  return {
    friendship_id,
    principal_id: peer_principal_id,
    display_name: [remark, peer_display_name].find(name => matches(name, /./)) ?? '',
    origin: 'notification',
    avatar_path: typeof peer_avatar_path === 'string' ? peer_avatar_path : null,
  }
}
