/*
 * Serves the reading of messages, read cursors, the unread total, recalls and pins. A handler that
 * names a conversation first turns its id and the caller into a member through `requireMember`,
 * and passes that member to the stores, so membership is settled before anything is read or
 * written. The handlers that change something read the state back afterwards, or use what the
 * change returned, so the answer shows its effect.
 */
import * as v from 'valibot'
import { json } from '../../http/reply.ts'
import { type Route, route, writingRoute } from '../../http/route.ts'
import { digitsIn } from '../../http/schemas.ts'
import { isoTime } from '../../store/durations.ts'
import {
  anyMessageId,
  base,
  conversationParams,
  directParams,
  directPath,
  featuresPath,
  groupParams,
  groupPath,
  messageParams,
} from '../addresses.ts'
import { pinChange } from '../conversations/routes.ts'
import { pageQuery } from '../paging.ts'
import { keyed, type MessengerRouteDependencies, signedIn, untraced } from '../route-dependencies.ts'
import { messageJson } from './message-json.ts'
import { messagePage } from './message-page.ts'
import { metadataJson } from './metadata-json.ts'

/**
 * Messages wanted on either side of the one asked for, which itself comes on top: up to 21 in all.
 */
const contextEachSide = 10

/**
 * A switch is on as `1` and off when left out; `0` or `true` is refused.
 */
const flag = v.optional(v.literal('1'))
const directQuery = v.strictObject({ ...pageQuery, since_sequence: v.optional(digitsIn(0)) })
/**
 * Strict like `directQuery`, whose entries it takes over, so a misspelt parameter is refused and
 * not ignored.
 */
const groupQuery = v.strictObject({ ...directQuery.entries, attachment_messages: flag, sequence_page: flag })
const metadataQuery = v.strictObject({ message_ids: v.pipe(v.array(anyMessageId), v.minLength(1), v.maxLength(80)) })
const readCursor = v.strictObject({ message_id: anyMessageId })

export function messageRoutes(dependencies: MessengerRouteDependencies): Route[] {
  return [...readingRoutes(dependencies), ...readMarkRoutes(dependencies), ...changingRoutes(dependencies)]
}

function readingRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { conversations, messages } = dependencies
  const anyone = signedIn(dependencies)
  const inGroup = { ...signedIn(dependencies, 'groups_enabled'), ...untraced, params: groupParams, query: groupQuery }
  const metadata = { ...anyone, params: conversationParams, query: metadataQuery, repeated: ['message_ids'] }
  return [
    route(`GET ${directPath}/messages`, { ...anyone, params: directParams, query: directQuery }, call => {
      // The parsed query can't tell whether the client pages, since `page_size` is filled in with
      // 50 when missing. That is why the raw query's size decides below: a client sending just
      // `since_sequence` still gets pages of 50.
      const reader = conversations.requireMember(call.params.id, call.caller.accountId)
      // A client that doesn't page asks without a query, and gets everything.
      const query = call.request.query.size > 0 ? call.query : { page_size: Number.MAX_SAFE_INTEGER }
      return json(messagePage(dependencies, reader, query))
    }),

    route(`GET ${groupPath}/messages`, inGroup, ({ caller, params, query }) =>
      json({
        schema_version: 'virelo.collaboration-research-message-page/v1',
        ...messagePage(dependencies, conversations.requireMember(params.id, caller.accountId), query),
      }),
    ),

    route(`GET ${featuresPath}/messages/:messageId/context`, { ...anyone, params: messageParams }, call => {
      const reader = conversations.requireMember(call.params.id, call.caller.accountId)
      const { sequence } = messages.read(reader, call.params.messageId)
      // The number of sequences before the window, never below zero. For sequence 50 it is 39, and
      // the next line asks for 60 - 39 = 21 messages after it: 40 to 60 if no number is missing.
      // For sequence 3 it is 0, and 13 messages are asked for, so the window is cut off at the
      // start and not moved along.
      const skipped = Math.max(0, sequence - contextEachSide - 1)
      const around = messages.after(reader, skipped, sequence + contextEachSide - skipped)
      return json({ items: around.map(message => messageJson(dependencies, message)) })
    }),

    route(`GET ${featuresPath}/metadata`, metadata, ({ caller, params, query }) => {
      const reader = conversations.requireMember(params.id, caller.accountId)
      // Ids that aren't found drop out without an error, so the answer can be shorter than the
      // request. The rest keep the order asked for, and an id given twice is answered twice.
      const found = query.message_ids.flatMap(id => messages.find(reader, id) ?? [])
      return json({ items: found.map(message => metadataJson(dependencies, reader, message)) })
    }),
  ]
}

function readMarkRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { capabilities, conversations, messages, readMarks } = dependencies
  const marking = { ...signedIn(dependencies, 'unread_available'), body: readCursor }
  // Builds the same route for both kinds of conversation, so their cursors can't come to behave
  // differently.
  const cursorRoute = (path: typeof directPath | typeof groupPath, params: typeof directParams) =>
    writingRoute(`POST ${path}/read-cursor`, { ...marking, params }, ({ caller, params, body }) => {
      const reader = conversations.requireMember(params.id, caller.accountId)
      // The client names a message, but the mark is kept by sequence, so the message is read
      // first, as this reader.
      readMarks.advance(reader, messages.read(reader, body.message_id).sequence)
      // Read after the advance. The total is the account's, not that of this conversation alone.
      return json({ ...readMarks.of(reader), message_unread_total: readMarks.total(caller.accountId) })
    })
  return [
    cursorRoute(directPath, directParams),
    cursorRoute(groupPath, groupParams),

    route(`GET ${base}/unread-summary`, signedIn(dependencies), ({ caller }) => {
      // This route doesn't demand the capability, so a client can ask whether unread counts exist.
      // Without it the total is null, which is not the same as 0, nothing unread.
      const available = capabilities.has('unread_available')
      return json({ available, message_unread_total: available ? readMarks.total(caller.accountId) : null })
    }),
  ]
}

function changingRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { conversations, messages, messagePins } = dependencies
  const ofMessage = { ...keyed, params: messageParams }
  // A recall has nothing to say beyond its address: the body must be an object without keys.
  const recall = { ...signedIn(dependencies, 'message_recall'), ...ofMessage, body: v.strictObject({}) }
  const pinning = { ...signedIn(dependencies, 'message_pins'), ...ofMessage, body: pinChange }
  return [
    writingRoute(`POST ${featuresPath}/messages/:messageId/recall`, recall, ({ caller, params }) => {
      const sender = conversations.requireMember(params.id, caller.accountId)
      return json({ recalled_at: isoTime(messages.recall(sender, params.messageId)) })
    }),

    writingRoute(`PUT ${featuresPath}/message-pins/:messageId`, pinning, ({ caller, params, body }) => {
      const member = conversations.requireMember(params.id, caller.accountId)
      const message = messages.readStanding(member, params.messageId)
      // The client's `expected_revision` goes along with the change, so the store can compare it
      // with the pin's present one.
      messagePins.set(member, message, body.pinned, body.expected_revision)
      return json(messagePins.stateOf(member, message))
    }),
  ]
}
