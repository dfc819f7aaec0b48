/*
 * Builds the HTTP routes for plans, the current subscription, quota use and refresh cards. The
 * handlers take the account id from the signed-in caller, not from the request, and leave the
 * rules to the membership objects. Their results are turned into the field names of the API. Only
 * the redemption changes data, and it is the one writing route.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { hexId, integerIn, uuid } from '../http/schemas.ts'
import { isoTime } from '../store/durations.ts'
import type { Memberships } from './memberships.ts'
import { type Plan, plans } from './plans.ts'
import type { Quotas } from './quotas.ts'
import type { RefreshCards } from './refresh-cards.ts'
import type { Period } from './schedule.ts'

interface MembershipRouteDependencies {
  sessions: Sessions
  memberships: Memberships
  quotas: Quotas
  refreshCards: RefreshCards
}

export function membershipRoutes({
  sessions,
  memberships,
  quotas,
  refreshCards,
}: MembershipRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  const ofCard = { ...signedIn, params: v.object({ id: hexId }) }
  // Zero must be allowed, because a preview gives it when no window is open.
  const confirmation = v.strictObject({ revision: integerIn(0), request_id: uuid })
  return [
    route('GET /api/v1/subscriptions/plans', signedIn, () => json({ items: Object.values(plans).map(planRecord) })),

    route('GET /api/v1/subscriptions/current', signedIn, ({ caller }) => {
      // The periods come sorted by end, so the first is the active one. Without periods the
      // default makes `active` null; an undefined value would vanish from the JSON.
      const [active = null, ...scheduled] = memberships.periodsAhead(caller.accountId).map(periodRecord)
      return json({ active, scheduled })
    }),

    route('GET /api/v1/usage/limits', signedIn, ({ caller }) =>
      json({ windows: Object.fromEntries(quotas.usage(caller.accountId).map(({ kind, ...usage }) => [kind, usage])) }),
    ),

    route('GET /api/v1/benefits/cards', signedIn, ({ caller }) => json({ items: refreshCards.list(caller.accountId) })),

    route('POST /api/v1/benefits/cards/:id/preview', ofCard, ({ caller, params }) =>
      json(refreshCards.preview(caller.accountId, params.id)),
    ),

    writingRoute('POST /api/v1/benefits/cards/:id/redeem', { ...ofCard, body: confirmation }, call => {
      // Throws when the card can't be used, so the reply below follows only a redemption or its
      // repeat.
      refreshCards.redeem(call.caller.accountId, call.params.id, call.body)
      return json({ status: 'redeemed' })
    }),
  ]
}

/**
 * The price stays in fen, hundredths of a yuan: 3900 is 39 yuan for a month.
 */
function planRecord({ id, name, priceFen, storageBytes, rank }: Plan) {
  return {
    id,
    display_name: name,
    price_fen: priceFen,
    cloud_storage_bytes: storageBytes,
    tier_rank: rank,
    purchasable: true,
  }
}

function periodRecord({ tier, startsAt, endsAt }: Period) {
  const { id, rank } = plans[tier]
  return { plan_version_id: id, tier_rank: rank, starts_at: isoTime(startsAt), ends_at: isoTime(endsAt) }
}
