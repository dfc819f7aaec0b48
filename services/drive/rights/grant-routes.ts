/*
 * Declares the routes that find people to share with and that list, give, change and revoke rights
 * on a node. The schemas check the form of a request, and Grants decides whether the account may
 * do it. Giving and changing share one handler, and revoking is the same change with a null
 * permission. Those three answer with the list's new revision, which the client sends as
 * expected_revision the next time.
 */
import * as v from 'valibot'
import type { Accounts } from '../../account/accounts.ts'
import type { Call, Caller } from '../../http/call.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { json } from '../../http/reply.ts'
import { type Route, route, writingRoute } from '../../http/route.ts'
import { digitsIn, hexId, integerIn, textUpTo } from '../../http/schemas.ts'
import type { Drive } from '../drive.ts'
import { ofNode, type SignedIn } from '../schemas.ts'
import { permissions } from './access.ts'

const grant = v.strictObject({
  user_id: integerIn(1),
  permission: v.picklist(permissions),
  expected_revision: integerIn(1),
})

/**
 * Path and query values arrive as text, so these use digitsIn where the JSON body uses integerIn.
 */
const ofGrant = v.object({ nodeId: hexId, userId: digitsIn(1) })
const revocation = v.strictObject({ expected_revision: digitsIn(1) })
const search = v.strictObject({ q: v.pipe(textUpTo(255), v.minLength(2)), limit: digitsIn(1, 20) })

/**
 * userId is optional because the POST path has none; there the body alone names the user.
 */
type GrantCall = Call<Caller, { nodeId: string; userId?: number }, unknown, v.InferOutput<typeof grant>>

export function grantRoutes({ grants }: Drive, accounts: Accounts, signedIn: SignedIn): Route[] {
  // The three writing routes demand an idempotency-key header. v.object and not v.strictObject,
  // since a request carries other headers too.
  const keyed = { ...signedIn, headers: v.object({ 'idempotency-key': v.string() }) }
  const repeats = { conflictCode: 'IDEMPOTENCY_CONFLICT' }
  const give = ({ caller, params, body: { user_id: userId, permission, expected_revision } }: GrantCall) => {
    // On POST the path has no user, so the body's id is compared with itself and passes. On PATCH,
    // a path with 7 and a body with 8 is refused.
    if ((params.userId ?? userId) !== userId)
      throw new HttpRefusal(422, 'REQUEST_INVALID', 'body.user_id must be that of the path')
    return json({
      acl_revision: grants.change(caller.accountId, params.nodeId, { userId, permission }, expected_revision),
    })
  }
  return [
    route('GET /api/v1/drive/acl-candidates', { ...signedIn, query: search }, ({ caller, query }) => {
      const found = accounts.searchOthers(caller.accountId, query.q, query.limit)
      return json({ items: found.map(({ id, nickname }) => ({ user_id: id, name: nickname })) })
    }),

    route('GET /api/v1/drive/nodes/:nodeId/acl', { ...signedIn, params: ofNode }, ({ caller, params }) =>
      json(grants.list(caller.accountId, params.nodeId)),
    ),

    writingRoute('POST /api/v1/drive/nodes/:nodeId/acl', { ...keyed, params: ofNode, body: grant }, give, repeats),

    writingRoute(
      'PATCH /api/v1/drive/nodes/:nodeId/acl/:userId',
      { ...keyed, params: ofGrant, body: grant },
      give,
      repeats,
    ),

    writingRoute(
      'DELETE /api/v1/drive/nodes/:nodeId/acl/:userId',
      { ...keyed, params: ofGrant, query: revocation },
      ({ caller, params: { nodeId, userId }, query }) =>
        json({
          acl_revision: grants.change(caller.accountId, nodeId, { userId, permission: null }, query.expected_revision),
        }),
      repeats,
    ),
  ]
}
