import * as v from 'valibot'
import type { BackOffice } from '../back-office.ts'
import { json } from '../http/reply.ts'
import { type Route, writingRoute } from '../http/route.ts'

export function billingRoutes({ sessions, billingNotices }: BackOffice): Route[] {
  const claim = { caller: sessions.required, traced: true, body: v.strictObject({}) }
  return [
    writingRoute('POST /api/cloud-computers/v1/billing/notices/claim', claim, ({ caller }) =>
      json({ items: billingNotices.claim(caller.accountId) }),
    ),
  ]
}
