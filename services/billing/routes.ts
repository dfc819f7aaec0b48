/*
 * Exposes the claiming of billing notices as a POST route, since a claim deletes what it returns.
 * The account comes from the session.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, writingRoute } from '../http/route.ts'
import type { BillingNotices } from './billing-notices.ts'

interface BillingRouteDependencies {
  sessions: Sessions
  billingNotices: BillingNotices
}

export function billingRoutes({ sessions, billingNotices }: BillingRouteDependencies): Route[] {
  // The body must be an object without keys, so a caller can't name another account there.
  const claim = { caller: sessions.required, traced: true, body: v.strictObject({}) }
  return [
    writingRoute('POST /api/cloud-computers/v1/billing/notices/claim', claim, ({ caller }) =>
      json({ items: billingNotices.claim(caller.accountId) }),
    ),
  ]
}
