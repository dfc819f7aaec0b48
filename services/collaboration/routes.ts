import * as v from 'valibot'
import type { Accounts } from '../account/accounts.ts'
import type { Sessions } from '../account/sessions.ts'
import type { Avatars } from '../avatars/avatars.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { digitsIn, matching, timestamp } from '../http/schemas.ts'
import { isoTime } from '../store/durations.ts'
import type { Conversations } from './conversations.ts'

const base = '/api/v1/collaboration'
const featuresPath = `${base}/conversation-features/:kind/:id`

const conversationParams = v.variant('kind', [
  v.object({ kind: v.literal('direct'), id: matching(/^direct_thread_[a-f0-9]{32}$/) }),
  v.object({ kind: v.literal('group'), id: matching(/^group_[a-f0-9]{32}$/) }),
])
const messageParams = v.intersect([
  conversationParams,
  v.object({ messageId: matching(/^(direct_)?message_[a-f0-9]{32}$/) }),
])

const listQuery = v.strictObject({
  page_size: v.optional(digitsIn(1, 100), '50'),
  cursor: v.optional(digitsIn(0), '0'),
  updated_after: v.optional(timestamp),
})

interface CollaborationRouteDependencies {
  sessions: Sessions
  accounts: Accounts
  avatars: Avatars
  conversations: Conversations
}

export function collaborationRoutes(dependencies: CollaborationRouteDependencies): Route[] {
  const { sessions, conversations } = dependencies
  const signedIn = { caller: sessions.required, traced: true }
  return [
    route(`GET ${base}/bootstrap`, signedIn, ({ caller }) =>
      json({ principal: principal(dependencies, caller.accountId) }),
    ),

    route(`GET ${base}/unread-summary`, signedIn, ({ caller }) =>
      json({ available: true, message_unread_total: conversations.unreadTotal(caller.accountId) }),
    ),

    route(`GET ${featuresPath}/preferences`, { ...signedIn, params: conversationParams }, ({ caller, params }) =>
      json({ muted: conversations.isMuted(params.id, caller.accountId) }),
    ),

    route(`GET ${featuresPath}/messages/:messageId/context`, { ...signedIn, params: messageParams }, call => {
      const items = conversations
        .context(call.params.id, call.params.messageId, call.caller.accountId)
        .map(message => ({
          message_id: message.id,
          message_type: message.recalled ? 'recalled' : 'text',
          recalled: message.recalled === 1,
          body: message.text,
          sender_principal_id: principal(dependencies, message.senderId).id,
          created_at: isoTime(message.sentAt),
        }))
      return json({ items })
    }),

    route(`GET ${base}/direct-conversations`, { ...signedIn, query: listQuery }, ({ caller, query }) =>
      json(directPage(dependencies, caller.accountId, query)),
    ),
  ]
}

function principal({ accounts, avatars }: CollaborationRouteDependencies, accountId: number) {
  const { principalId, nickname } = accounts.read(accountId)
  const avatar_path = avatars.findRevision(accountId) ? `${base}/principals/${principalId}/avatar` : null
  return { id: principalId, display_name: nickname, avatar_path }
}

function directPage(
  dependencies: CollaborationRouteDependencies,
  accountId: number,
  query: v.InferOutput<typeof listQuery>,
) {
  const { page_size, cursor, updated_after } = query
  const since = updated_after ? Date.parse(updated_after) : 0
  const rest = dependencies.conversations
    .directOf(accountId)
    .filter(row => row.position > cursor && row.updatedAt > since)
  const page = rest.slice(0, page_size)
  const items = page.map(({ id, friendshipId, peerId, updatedAt }) => {
    const peer = principal(dependencies, peerId)
    return {
      thread_id: id,
      friendship_id: friendshipId,
      peer_principal_id: peer.id,
      peer_display_name: peer.display_name,
      peer_avatar_path: peer.avatar_path && `${peer.avatar_path}?friendship_id=${friendshipId}`,
      remark: null,
      updated_at: isoTime(updatedAt),
    }
  })
  const has_more = rest.length > page.length
  return { items, page_size, has_more, next_cursor: has_more ? String(page.at(-1)?.position) : null }
}
