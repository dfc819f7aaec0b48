/*
 * Builds the HTTP routes for friends, friend requests and notifications. Each one declares its
 * sign-in rule and input shape, hands the caller's account id to the service concerned and turns
 * the result into JSON. The routes that write also demand an idempotency key header. A new request
 * names its recipient by phone number, which is resolved to an account id before the request
 * service sees it.
 */
import * as v from 'valibot'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { json } from '../../http/reply.ts'
import { type Route, route, writingRoute } from '../../http/route.ts'
import { textUpTo } from '../../http/schemas.ts'
import { isoTime } from '../../store/durations.ts'
import { base, idOf } from '../addresses.ts'
import { mapPage, Pager, pageQuery, searchText } from '../paging.ts'
import { keyed, type MessengerRouteDependencies, signedIn, untraced } from '../route-dependencies.ts'
import { friendPage, friendRequestJson, friendRequestPage } from './people-json.ts'

const friendsQuery = v.strictObject({ ...pageQuery, query: searchText })
const requestsQuery = v.strictObject({ ...pageQuery, direction: v.picklist(['incoming', 'outgoing']) })
/**
 * Just the length is limited here. The form of the number is checked in the handler, which can
 * then refuse with `PHONE_INVALID`.
 */
const newRequest = v.strictObject({ contact_type: v.literal('phone'), contact_value: textUpTo(200) })
const answerParams = v.object({ id: idOf('friend_request'), action: v.picklist(['accept', 'reject']) })

export function peopleRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { friendships, friendRequests, notifications } = dependencies
  const anyone = signedIn(dependencies)
  // Ending a friendship depends on the `delete_friend` capability as well as on being signed in.
  const deletion = {
    ...signedIn(dependencies, 'delete_friend'),
    ...keyed,
    params: v.object({ id: idOf('friendship') }),
  }
  // The strict empty object means that an answer must come with a body of `{}`; the decision
  // itself is in the path.
  const answer = { ...anyone, ...keyed, params: answerParams, body: v.strictObject({}) }
  const inbox = { ...signedIn(dependencies, 'notifications_enabled'), query: v.strictObject(pageQuery) }
  return [
    route(`GET ${base}/friends`, { ...anyone, query: friendsQuery }, ({ caller, query }) =>
      json(friendPage(dependencies, caller.accountId, query)),
    ),

    route(
      `GET ${base}/research-group-member-candidates`,
      { ...anyone, ...untraced, query: friendsQuery },
      ({ caller, query }) =>
        json({
          schema_version: 'virelo.collaboration-research-group-member-candidate-page/v1',
          ...friendPage(dependencies, caller.accountId, query),
        }),
    ),

    writingRoute(`DELETE ${base}/friends/:id`, deletion, ({ caller, params }) => {
      // `require` throws a 403 unless the caller is one of the two sides, and supplies the row
      // that `end` needs. Once the friendship is gone, a further delete that reaches this line
      // gets that 403 too.
      friendships.end(friendships.require(params.id, caller.accountId))
      return json({ friendship_id: params.id })
    }),

    route(`GET ${base}/friend-requests`, { ...anyone, query: requestsQuery }, ({ caller, query }) =>
      json(friendRequestPage(dependencies, caller.accountId, query)),
    ),

    writingRoute(`POST ${base}/friend-requests`, { ...anyone, ...keyed, body: newRequest }, ({ caller, body }) => {
      // The number is resolved before `send` runs, so a malformed or unknown one is refused ahead
      // of the checks for oneself and for existing friends.
      const request = friendRequests.send(caller.accountId, accountIdByPhone(dependencies, body.contact_value))
      return json(friendRequestJson(dependencies, request, caller.accountId))
    }),

    writingRoute(`POST ${base}/friend-requests/:id/:action`, answer, ({ caller, params }) => {
      // The path carries a verb and the table a state, so `accept` becomes `accepted` and anything
      // else that `answerParams` lets through, which is `reject`, becomes `rejected`.
      const status = params.action === 'accept' ? 'accepted' : 'rejected'
      const request = friendRequests.answer(params.id, caller.accountId, status)
      return json(friendRequestJson(dependencies, request, caller.accountId))
    }),

    route(`GET ${base}/notifications`, inbox, ({ caller, query }) => {
      const page = notifications.page(caller.accountId, new Pager(`notifications ${caller.accountId}`, query))
      return json(
        mapPage(page, ({ id, type, resourceId, createdAt }) => ({
          notification_id: id,
          notification_type: type,
          resource_id: resourceId,
          created_at: isoTime(createdAt),
        })),
      )
    }),
  ]
}

/** The window passes on whatever was typed. */
function accountIdByPhone({ accounts }: MessengerRouteDependencies, phone: string): number {
  // A number is a 1 followed by ten digits: `13700000000` passes, while a word or a number with
  // spaces does not.
  if (!/^1\d{10}$/.test(phone)) throw new HttpRefusal(422, 'PHONE_INVALID', '请输入 11 位手机号。')
  const account = accounts.findByPhone(phone)
  // A disabled account gets the same reply as an unregistered number, so the caller cannot tell
  // them apart.
  if (!account || accounts.isDisabled(account.id)) throw new HttpRefusal(404, 'CONTACT_NOT_FOUND', '该手机号尚未注册。')
  return account.id
}
