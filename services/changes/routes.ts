/*
 * Serves one long-polling feed for each change domain. Without a cursor the answer is the
 * baseline, at once. With one, the request is held until there is news or the wait ends, and then
 * answered with the page after the cursor.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { digitsIn, textUpTo } from '../http/schemas.ts'
import { secondMs } from '../store/durations.ts'
import type { ChangeLog } from './change-log.ts'
import { changeDomains } from './change-log.ts'

const schema_version = 'vrd.business-changes/v1'
/**
 * The wait is required even for a baseline, where it has no effect.
 */
const query = v.strictObject({ wait_seconds: digitsIn(0, 20), cursor: v.optional(textUpTo(4096)) })

interface ChangeRouteDependencies {
  sessions: Sessions
  changes: ChangeLog
}

export function changeRoutes({ sessions, changes }: ChangeRouteDependencies): Route[] {
  return changeDomains.map(domain =>
    route(`GET /api/v1/${domain}/changes`, { caller: sessions.required, traced: true, query }, async call => {
      const { caller, query, request } = call
      if (!query.cursor) return json({ schema_version, ...changes.baseline(caller.accountId, domain) })
      // Comes before the wait, so a bad cursor is refused immediately.
      const position = changes.positionOf(caller.accountId, domain, query.cursor)
      const limits = { signal: request.signal, waitMs: query.wait_seconds * secondMs }
      await sessions.hold(caller, () => changes.hasNews(position), limits)
      // The page is read after the hold, so it includes what arrived meanwhile. If nothing did, it
      // is empty and repeats the cursor.
      return json({ schema_version, ...changes.page(position) })
    }),
  )
}
