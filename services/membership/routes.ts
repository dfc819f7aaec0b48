import type { BackOffice } from '../back-office.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'

export function membershipRoutes({ sessions, memberships }: BackOffice): Route[] {
  return [
    route('GET /api/v1/usage/limits', { caller: sessions.required, traced: true }, ({ caller }) =>
      json({ windows: memberships.usageWindows(caller.accountId) }),
    ),
  ]
}
