/*
 * Serves the direct conversations and, for both kinds of conversation, the member's pin, muting
 * and remark. A handler finds the caller's Member first, and the preference helpers then read or
 * write that member's row. Replies to a write are built by reading the row again, so they carry
 * the new revisions.
 */
import * as v from 'valibot'
import { json } from '../../http/reply.ts'
import { creatingRoute, type Route, route, writingRoute } from '../../http/route.ts'
import { integerIn, timestamp } from '../../http/schemas.ts'
import { base, conversationParams, featuresPath, idOf } from '../addresses.ts'
import { pageQuery, searchText } from '../paging.ts'
import { keyed, type MessengerRouteDependencies, signedIn } from '../route-dependencies.ts'
import { directJson, directPage } from './conversation-json.ts'
import type { Member } from './conversations.ts'

/**
 * Also used for the list of research groups, so a change here affects both lists.
 */
export const listQuery = v.strictObject({ ...pageQuery, query: searchText, updated_after: v.optional(timestamp) })
export const pinChange = v.strictObject({ pinned: v.boolean(), expected_revision: integerIn(0) })

const pinsQuery = v.strictObject({
  kind: v.picklist(['direct', 'group']),
  conversation_ids: v.pipe(v.array(idOf('(direct_thread|group)')), v.minLength(1), v.maxLength(80)),
})

/**
 * The field decides which value is accepted: a boolean for muted, a string for remark. Pinning is
 * not among them, since it has a route of its own.
 */
const preferenceChange = v.variant('field', [
  v.strictObject({ field: v.literal('muted'), value: v.boolean(), expected_revision: integerIn(0) }),
  v.strictObject({
    field: v.literal('remark'),
    value: v.pipe(v.string(), v.maxLength(80), v.trim()),
    expected_revision: integerIn(0),
  }),
])

export function conversationRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { conversations, friendships, preferences } = dependencies
  const anyone = signedIn(dependencies)
  const opening = { ...anyone, ...keyed, body: v.strictObject({ friendship_id: idOf('friendship') }) }
  const pins = { ...anyone, query: pinsQuery, repeated: ['conversation_ids'] }
  const pin = { ...anyone, params: conversationParams }
  const settings = { ...signedIn(dependencies, 'preferences'), params: conversationParams }
  return [
    route(`GET ${base}/direct-conversations`, { ...anyone, query: listQuery }, ({ caller, query }) =>
      json(directPage(dependencies, caller.accountId, query)),
    ),

    creatingRoute(`POST ${base}/direct-conversations`, opening, {
      // openDirect returns the existing conversation if the friends have one, so a different key
      // doesn't open a second.
      create: ({ caller, body }) =>
        conversations.openDirect(friendships.require(body.friendship_id, caller.accountId)).conversation.id,
      show: ({ caller }, id) => json(directJson(dependencies, conversations.requireMember(id, caller.accountId))),
    }),

    route(`GET ${base}/conversation-features/pins`, pins, ({ caller, query }) => {
      const members = conversations.membershipsOf(caller.accountId, query.kind)
      // Starts from the caller's own memberships, so an id of the other kind, or of a conversation
      // the caller isn't in, is left out without an error. An id given twice yields one item.
      const wanted = members.filter(({ conversation }) => query.conversation_ids.includes(conversation.id))
      return json({ items: wanted.map(member => pinJson(dependencies, member)) })
    }),

    route(`GET ${featuresPath}/pin`, pin, ({ caller, params }) =>
      json(pinJson(dependencies, conversations.requireMember(params.id, caller.accountId))),
    ),

    writingRoute(`PUT ${featuresPath}/pin`, { ...pin, ...keyed, body: pinChange }, ({ caller, params, body }) => {
      const member = conversations.requireMember(params.id, caller.accountId)
      preferences.set(member, { field: 'pinned', value: body.pinned }, body.expected_revision)
      // The Member from before the write can be used again, because pinJson takes only its id and
      // conversation from it and reads the pin from the database.
      return json(pinJson(dependencies, member))
    }),

    route(`GET ${featuresPath}/preferences`, settings, ({ caller, params }) =>
      json(preferencesJson(dependencies, conversations.requireMember(params.id, caller.accountId))),
    ),

    writingRoute(`PATCH ${featuresPath}/preferences`, { ...settings, ...keyed, body: preferenceChange }, call => {
      const member = conversations.requireMember(call.params.id, call.caller.accountId)
      // The body also holds expected_revision; set picks out field and value and takes the
      // revision separately.
      preferences.set(member, call.body, call.body.expected_revision)
      return json(preferencesJson(dependencies, member))
    }),
  ]
}

function pinJson({ preferences }: MessengerRouteDependencies, member: Member) {
  const { pinned, pinnedRevision } = preferences.of(member)
  return { kind: member.conversation.kind, conversation_id: member.conversation.id, pinned, revision: pinnedRevision }
}

/**
 * Includes the pin's fields, so the plain revision here belongs to the pin. After one pin and one
 * muting, revision and muted_revision are both 1 and remark_revision is 0.
 */
function preferencesJson(dependencies: MessengerRouteDependencies, member: Member) {
  const { muted, mutedRevision, remark, remarkRevision } = dependencies.preferences.of(member)
  return {
    ...pinJson(dependencies, member),
    muted,
    muted_revision: mutedRevision,
    remark,
    remark_revision: remarkRevision,
  }
}
