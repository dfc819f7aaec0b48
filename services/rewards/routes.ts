/*
 * Builds the HTTP routes for points, referrals, the two shop catalogues, activity codes and their
 * histories. rewardRoutes joins the lists of five builders and calls the shop builder once for
 * each catalogue. The account id comes from the signed-in caller, never from the path, query or
 * body, and is passed with the checked input to a service whose result goes out as JSON. Buying
 * takes two requests: the shop's preview returns a token, and the confirming POST sends it back
 * with an operation id, under which the receipt can be read later.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { digitsIn, textUpTo, uuid } from '../http/schemas.ts'
import type { Switches } from '../switches.ts'
import type { ActivityCodes } from './activity-codes.ts'
import type { HistoryPage, PageQuery } from './history-page.ts'
import type { Points } from './points.ts'
import type { Referrals } from './referrals.ts'
import { rewardRefusal } from './refusals.ts'
import type { Catalog, Shop } from './shop.ts'

/**
 * strictObject refuses a query with unknown keys, whereas the plain object in ofOperation drops
 * them.
 */
const pageQuery = v.strictObject({ offset: digitsIn(0), limit: digitsIn(1, 50) })
/**
 * Plain entries and not a schema, so that the shop can spread them beside item_id while claims
 * wrap them as they are. Both bodies end up as strict objects.
 */
const confirmation = { operation_id: uuid, preview_token: textUpTo(5000) }
const ofOperation = v.object({ operationId: uuid })
/**
 * Given to the two writing routes whose body carries an operation_id. Previews and the issuing of
 * a referral code go without it.
 */
const repeats = { conflictCode: 'REWARD_OPERATION_CONFLICT' }

/**
 * Each builder destructures just the services it uses. The caller may pass a wider object, as long
 * as it contains these members.
 */
interface RewardRouteDependencies {
  sessions: Sessions
  switches: Switches
  points: Points
  referrals: Referrals
  shop: Shop
  activityCodes: ActivityCodes
}

export function rewardRoutes(dependencies: RewardRouteDependencies): Route[] {
  return [
    ...referralRoutes(dependencies),
    ...accountRoutes(dependencies),
    ...shopRoutes(dependencies, 'points'),
    ...shopRoutes(dependencies, 'rewards'),
    ...claimRoutes(dependencies),
    ...historyRoutes(dependencies),
  ]
}

function referralRoutes({ sessions, switches, points, referrals }: RewardRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  // Called inside both handlers, so the switch is asked at each request and not once when the
  // routes are built. It must come first, before points or referrals are touched.
  const requireOpen = () => {
    if (switches.isSet('referrals-off')) throw rewardRefusal('REWARDS_NOT_ENABLED')
  }
  return [
    route('GET /api/v1/referrals/me', { ...signedIn, query: pageQuery }, ({ caller: { accountId } }) => {
      requireOpen()
      return json({ eligible: points.isEligible(accountId), code: referrals.findCode(accountId) })
    }),

    writingRoute('POST /api/v1/referrals/code', signedIn, ({ caller }) => {
      requireOpen()
      return json({ code: referrals.issueCode(caller.accountId) })
    }),
  ]
}

function accountRoutes({ sessions, switches, points, referrals, shop }: RewardRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  return [
    route('GET /api/v1/activity-points/me', signedIn, ({ caller: { accountId } }) => {
      // A closed feature is an ordinary answer here and not a refusal: the reply holds available:
      // false alone, and no balance is read. Shop previews and redemptions throw instead, from
      // Shop.requireOpen.
      if (switches.isSet('points-off')) return json({ available: false })
      return json({
        available: true,
        user_id: accountId,
        balance: points.balance(accountId),
        // Nobody checks invitations here, so points are credited at once.
        pending_points: 0,
        review_points: 0,
        rule: referrals.findRule(),
        eligible: points.isEligible(accountId),
        redemptions_enabled: !switches.isSet('redemptions-paused'),
        items: shop.list('points'),
      })
    }),

    route('GET /api/v1/activity-rewards/me', signedIn, () => {
      if (switches.isSet('activity-rewards-off')) return json({ available: false })
      // Pausing the codes changes this one flag and leaves the items listed. Only
      // activity-rewards-off hides them.
      const codes_enabled = !switches.isSet('activity-codes-paused')
      return json({ available: true, codes_enabled, items: shop.list('rewards') })
    }),
  ]
}

function shopRoutes({ sessions, shop }: RewardRouteDependencies, catalog: Catalog): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  // The const assertion keeps the type to the two literal paths instead of widening it to string.
  // For 'points' the path is /api/v1/activity-points/redemptions, and the preview and receipt
  // routes add their endings to it.
  const path = `/api/v1/activity-${catalog}/redemptions` as const
  return [
    writingRoute(`POST ${path}/preview`, { ...signedIn, body: v.strictObject({ item_id: uuid }) }, call =>
      json(shop.preview(call.caller.accountId, catalog, call.body.item_id)),
    ),

    writingRoute(
      `POST ${path}`,
      { ...signedIn, body: v.strictObject({ item_id: uuid, ...confirmation }) },
      ({ caller, body }) => json(shop.redeem(caller.accountId, catalog, body)),
      repeats,
    ),

    route(`GET ${path}/:operationId`, { ...signedIn, params: ofOperation }, ({ caller, params }) =>
      json(shop.readReceipt(caller.accountId, catalog, params.operationId)),
    ),
  ]
}

/**
 * Runs like the shop's routes, except that the confirming body names no code. It holds only
 * operation_id and preview_token, so the token has to tell which code is being claimed.
 */
function claimRoutes({ sessions, activityCodes }: RewardRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  const typedCode = v.strictObject({ code: textUpTo(40) })
  return [
    writingRoute('POST /api/v1/activity-rewards/codes/preview', { ...signedIn, body: typedCode }, ({ caller, body }) =>
      json(activityCodes.preview(caller.accountId, body.code)),
    ),

    writingRoute(
      'POST /api/v1/activity-rewards/claims',
      { ...signedIn, body: v.strictObject(confirmation) },
      ({ caller, body }) => json(activityCodes.claim(caller.accountId, body)),
      repeats,
    ),

    route('GET /api/v1/activity-rewards/claims/:operationId', { ...signedIn, params: ofOperation }, call =>
      json(activityCodes.readReceipt(call.caller.accountId, call.params.operationId)),
    ),
  ]
}

function historyRoutes({ sessions, points, referrals, shop, activityCodes }: RewardRouteDependencies): Route[] {
  // Each key is the path after /api/v1/, and each function fits one service to the same arguments.
  // Thus 'activity-rewards/orders' becomes GET /api/v1/activity-rewards/orders and reads the
  // shop's rewards catalogue. A new entry gets its route, the sign-in and the check of the page
  // query with no further code.
  const histories: Record<string, (accountId: number, page: PageQuery) => HistoryPage> = {
    'activity-points/ledger': (accountId, page) => points.history(accountId, page),
    'activity-points/orders': (accountId, page) => shop.history(accountId, 'points', page),
    'activity-points/invitations': (accountId, page) => referrals.history(accountId, page),
    'activity-rewards/orders': (accountId, page) => shop.history(accountId, 'rewards', page),
    'activity-rewards/claims': (accountId, page) => activityCodes.history(accountId, page),
  }
  const expected = { caller: sessions.required, traced: true, query: pageQuery }
  return Object.entries(histories).map(([path, read]) =>
    route(`GET /api/v1/${path}`, expected, ({ caller, query }) => json(read(caller.accountId, query))),
  )
}
