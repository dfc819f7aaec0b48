/*
 * Offers the client's routes for the release policy, the announcements, waiting for changes and
 * receipts. Each request is checked by a strict schema and then passed to `Announcements` or
 * `ReleasePolicy`. A client reads the lists, then waits with the last revision it knows, and reads
 * again when another one comes back. All routes but the release policy need a signed-in caller.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { appVersion, digitsIn, integerIn, matching, platform, textUpTo } from '../http/schemas.ts'
import { secondMs } from '../store/durations.ts'
import { sha256 } from '../store/tokens.ts'
import type { Announcements } from './announcements.ts'
import type { ReleasePolicy } from './release-policy.ts'

const machine = { platform, architecture: textUpTo(32) }
const client = { ...machine, channel: textUpTo(32), version: appVersion }

const policyQuery = v.strictObject({
  ...client,
  app_id: v.literal('vrd-desktop'),
  installation_id: matching(/^[0-9a-f-]{20,80}$/i),
})
const listQuery = v.strictObject({ ...client, locale: matching(/^[a-z]{2}(-[A-Z]{2})?$/) })
/**
 * `since` is empty for a client that knows no revision yet, and otherwise the 64 hex digits of a
 * SHA-256. The wait is at most 25 seconds.
 */
const watchQuery = v.strictObject({ since: matching(/^([a-f0-9]{64})?$/), wait_seconds: digitsIn(0, 25) })

/**
 * Only the id, revision and type of the event are stored; the other fields are checked and then
 * dropped.
 */
const receipt = {
  params: v.object({ id: digitsIn(1) }),
  body: v.strictObject({
    ...machine,
    event_id: matching(/^vrd-[a-f0-9]{32}$/),
    revision: integerIn(1),
    event_type: v.picklist([
      'seen',
      'dismissed',
      'acknowledged',
      'cta_clicked',
      'snoozed',
      'blocked',
      'update_started',
      'update_ready',
      'update_failed',
      'unblocked',
    ]),
    client_version: appVersion,
    metadata: v.record(v.string(), v.unknown()),
  }),
}

interface NoticeRouteDependencies {
  sessions: Sessions
  announcements: Announcements
  releasePolicy: ReleasePolicy
}

export function noticeRoutes({ sessions, announcements, releasePolicy }: NoticeRouteDependencies): Route[] {
  // Spread into the routes that need an account. The release policy goes without it, so that a
  // blocked version can learn so before signing in.
  const signedIn = { caller: sessions.required }
  // The client reads both again when this changes, so it covers the policy too.
  const revision = () => sha256(JSON.stringify([announcements.current(), releasePolicy.current()]))
  return [
    route('GET /api/v1/client/release-policy', { query: policyQuery }, ({ query }) =>
      json(releasePolicy.answerFor(query.version, query.channel)),
    ),

    route('GET /api/v1/client/announcements', { ...signedIn, query: listQuery }, ({ caller }) => {
      // The state is looked up for the item's present revision, so receipts for earlier ones don't
      // show.
      const items = announcements.current().map(item => ({
        ...item,
        receipt_state: announcements.receiptState(caller.accountId, item.id, item.revision),
      }))
      return json({ items })
    }),

    route('GET /api/v1/client/announcement-changes', { ...signedIn, query: watchQuery }, async call => {
      const limits = { signal: call.request.signal, waitMs: call.query.wait_seconds * secondMs }
      // The hold ends when the revision differs from the client's, which is at once if something
      // changed between two polls.
      await sessions.hold(call.caller, () => revision() !== call.query.since, limits)
      // The hash is worked out again after the hold. When the time ran out without a change, the
      // client gets back the value it sent and can wait again.
      return json({ schema_version: 'vrd.announcement-changes/v1', revision: revision() })
    }),

    writingRoute('POST /api/v1/client/announcements/:id/events', { ...signedIn, ...receipt }, call => {
      const { caller, params, body } = call
      announcements.record(caller.accountId, params.id, body)
      // Read after recording, so it is the state that results and not the event just sent: `seen`
      // after `dismissed` answers `dismissed`.
      return json({ receipt_state: announcements.receiptState(caller.accountId, params.id, body.revision) })
    }),
  ]
}
