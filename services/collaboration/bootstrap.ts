/*
 * Builds the answer that a messenger client starts from, by putting together the JSON builders of
 * people, friend requests and conversations. Each list builder returns its items along with paging
 * fields; these are split here so that the items and the page state become separate keys. The
 * capability flags and the support contact are added at the end.
 */
import { conversationTools, features, sharingCapabilities } from './capabilities.ts'
import { directJson, directPage } from './conversations/conversation-json.ts'
import { firstPage } from './paging.ts'
import { friendJson, friendPage, friendRequestPage, personJson } from './people/people-json.ts'
import type { MessengerRouteDependencies } from './route-dependencies.ts'

/** Who the caller is, what the service offers, and the first page of each list. */
export function bootstrapJson(dependencies: MessengerRouteDependencies, accountId: number, requestId: string) {
  const { capabilities } = dependencies
  // An empty search text, as the friend and conversation lists take one.
  const unfiltered = { ...firstPage, query: '' }
  const requests = (direction: 'incoming' | 'outgoing') =>
    friendRequestPage(dependencies, accountId, { ...firstPage, direction })
  // The person's principal_id is renamed to id for the caller's own entry; the other fields pass
  // unchanged.
  const { principal_id, ...principal } = personJson(dependencies, accountId)
  const { items: friends, ...friend_page } = friendPage(dependencies, accountId, unfiltered)
  // The unread total moves to the top level. What is left, such as the watermark, goes into
  // conversation_page.
  const { items: conversations, unread_total, ...conversation_page } = directPage(dependencies, accountId, unfiltered)
  // The outgoing list also sends its paging fields, while the incoming one is reduced to its
  // items.
  const { items: outgoing_requests, ...outgoing_request_page } = requests('outgoing')
  return {
    principal: { id: principal_id, ...principal },
    friends,
    friend_page,
    conversations,
    conversation_page,
    unread_total,
    incoming_requests: requests('incoming').items,
    outgoing_requests,
    outgoing_request_page,
    ...capabilities.flags(features),
    conversation_tools: capabilities.flags(conversationTools),
    sharing_capabilities: { schema_version: 'vrd.sharing-capabilities/v1', ...capabilities.flags(sharingCapabilities) },
    feedback_contact: {
      schema_version: 'vrd.feedback-contact/v1',
      request_id: requestId,
      ...feedbackContact(dependencies, accountId),
    },
  }
}

/**
 * Gives either a reason why there is no contact or the contact as a friend, seen from the caller's
 * side.
 */
function feedbackContact(dependencies: MessengerRouteDependencies, accountId: number) {
  const { capabilities, supportContact, conversations } = dependencies
  if (!capabilities.has('feedback_contact')) {
    return { status: 'unavailable', reason_code: 'FEEDBACK_NOT_CONFIGURED', retryable: false }
  }
  const friendship = supportContact.friendshipOf(accountId)
  const friend = friendJson(dependencies, friendship)
  const member = conversations.findDirect(friendship.id, accountId)
  // The conversation is built only if the caller is found in the one of this friendship; otherwise
  // the falsy result of the search is passed on.
  const conversation = member && directJson(dependencies, member)
  return { status: 'ready', principal_id: friend.principal_id, friend, conversation }
}
