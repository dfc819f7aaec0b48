/*
 * Turns HTTP calls about research groups into calls on the conversation and group services, and
 * their results into JSON. A handler whose path names a group first gets the caller's own Member
 * from requireMember, so an outsider is refused with 403 before anything is read or changed. That
 * Member is then handed on, and the group service decides from its role what the caller may do.
 */
import * as v from 'valibot'
import { json } from '../../http/reply.ts'
import { creatingRoute, type Route, route, writingRoute } from '../../http/route.ts'
import { textUpTo } from '../../http/schemas.ts'
import { base, groupParams, groupPath, idOf } from '../addresses.ts'
import { anyContains, mapPage, type PageQuery, Pager, pageQuery, searchText } from '../paging.ts'
import { keyed, type MessengerRouteDependencies, signedIn, untraced } from '../route-dependencies.ts'
import { groupJson, groupPage, memberJson } from './conversation-json.ts'
import type { Member } from './conversations.ts'
import { mostMembers } from './groups.ts'
import { listQuery } from './routes.ts'

/**
 * The owner takes one of the 100 places, so at most 99 friends can be named. An empty array passes
 * and makes a group of the owner alone. The name may be null, and is trimmed before its length is
 * checked.
 */
const newGroup = v.strictObject({
  name: v.nullable(v.pipe(v.string(), v.trim(), textUpTo(120))),
  member_friendship_ids: v.pipe(v.array(idOf('friendship')), v.maxLength(mostMembers - 1)),
})
const membershipParams = v.object({ ...groupParams.entries, membershipId: idOf('membership') })

export function groupRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { accounts, conversations, friendships, groups } = dependencies
  // Each route below spreads these options, so the groups_enabled condition is set for all of them
  // here.
  const anyone = signedIn(dependencies, 'groups_enabled')
  const inGroup = { ...anyone, params: groupParams }
  const addition = { ...inGroup, ...keyed, body: v.strictObject({ friendship_id: idOf('friendship') }) }
  const transfer = { ...inGroup, body: v.strictObject({ principal_id: idOf('principal') }) }
  const memberSearch = { ...inGroup, query: v.strictObject({ ...pageQuery, q: searchText }) }
  const detail = (id: string, accountId: number) =>
    json(detailJson(dependencies, conversations.requireMember(id, accountId)))
  return [
    route(`GET ${base}/research-groups`, { ...anyone, ...untraced, query: listQuery }, ({ caller, query }) =>
      json({
        schema_version: 'virelo.collaboration-research-group-page/v1',
        ...groupPage(dependencies, caller.accountId, query),
      }),
    ),

    creatingRoute(
      `POST ${base}/research-groups`,
      { ...anyone, ...keyed, ...untraced, body: newGroup },
      {
        create({ caller, body }) {
          // All friendships are looked up before the group is created, so one refused id leaves no
          // half-filled group behind.
          const friendIds = body.member_friendship_ids.map(id => friendships.require(id, caller.accountId).friendId)
          return groups.create(caller.accountId, body.name, friendIds).conversation.id
        },
        show: ({ caller }, id) => detail(id, caller.accountId),
      },
    ),

    route(`GET ${groupPath}`, { ...inGroup, ...untraced }, ({ caller, params }) => detail(params.id, caller.accountId)),

    route(`GET ${base}/conversation-features/group/:id/members`, memberSearch, ({ caller, params, query }) =>
      json(memberPage(dependencies, conversations.requireMember(params.id, caller.accountId), query)),
    ),

    writingRoute(`POST ${groupPath}/members`, addition, ({ caller, params, body }) => {
      // Only membership is settled at this point; groups.add refuses a caller whose role is not
      // owner.
      const owner = conversations.requireMember(params.id, caller.accountId)
      const { friendId } = friendships.require(body.friendship_id, caller.accountId)
      return json(memberJson(dependencies, groups.add(owner, friendId)))
    }),

    writingRoute(`DELETE ${groupPath}/members/:membershipId`, { ...anyone, params: membershipParams }, call => {
      // The membership id is searched for in this group alone, so an id that belongs to another
      // group removes nothing and still gets the empty reply.
      groups.remove(conversations.requireMember(call.params.id, call.caller.accountId), call.params.membershipId)
      return json({})
    }),

    writingRoute(`POST ${groupPath}/leave`, inGroup, ({ caller, params }) => {
      groups.leave(conversations.requireMember(params.id, caller.accountId))
      return json({})
    }),

    writingRoute(`POST ${groupPath}/transfer-owner`, transfer, ({ caller, params, body }) => {
      const owner = conversations.requireMember(params.id, caller.accountId)
      // A principal without an account becomes undefined, which matches no member, so it ends in
      // the same 404 as an account outside the group.
      groups.transfer(owner, accounts.findByPrincipal(body.principal_id)?.id)
      return json({ owner_principal_id: body.principal_id })
    }),
  ]
}

/**
 * Puts the owner first: the comparison gives 1 when only the second member is the owner, and 0
 * between two plain members, whom the stable sort leaves in joining order. Nothing is cut off,
 * hence the constant false.
 */
function detailJson(dependencies: MessengerRouteDependencies, reader: Member) {
  const members = dependencies.conversations
    .membersOf(reader.conversation)
    .sort((one, other) => Number(other.role === 'owner') - Number(one.role === 'owner'))
    .map(member => memberJson(dependencies, member))
  return { ...groupJson(dependencies, reader), members, members_truncated: false }
}

/**
 * Filters by nickname before paging, so a page is picked from the matches only. The negated
 * position is the paging key, under which the later of two members has the smaller key: 7 becomes
 * -7, below -3.
 */
function memberPage(dependencies: MessengerRouteDependencies, reader: Member, query: PageQuery & { q: string }) {
  const found = dependencies.conversations
    .membersOf(reader.conversation)
    .filter(({ accountId }) => anyContains([dependencies.accounts.read(accountId).nickname], query.q))
  const page = new Pager(`members ${reader.conversation.id}`, query).pick(found, ({ position }) => [-position])
  return mapPage(page, member => memberJson(dependencies, member))
}
