import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import type { Memberships } from './memberships.ts'

interface MembershipRouteDependencies {
  sessions: Sessions
  memberships: Memberships
}

export function membershipRoutes({ sessions, memberships }: MembershipRouteDependencies): Route[] {
  return [
    route('GET /api/v1/usage/limits', { caller: sessions.required, traced: true }, ({ caller }) =>
      json({ windows: memberships.usageWindows(caller.accountId) }),
    ),
  ]
}
