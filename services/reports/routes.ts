/*
 * Declares the HTTP routes that take reports in and hand them to Reports. Telemetry and activity
 * are checked by the body schema, so one invalid event refuses the whole request. Observations
 * pass a loose schema first and are then judged singly by takeObservations, which stores the sound
 * ones and lists the others. The signed-in routes take the account from the session, never from
 * the body.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { complaints, textUpTo } from '../http/schemas.ts'
import { activityEvent, observation, supportedObservations, telemetryEvent } from './events.ts'
import type { Reports } from './reports.ts'

const mostEvents = 100
const limitBytes = mib / 2

/**
 * The limit is part of the schema, so a list of 101 is refused before a handler sees it.
 */
const listOf = <Event>(event: v.GenericSchema<unknown, Event>) => v.pipe(v.array(event), v.maxLength(mostEvents))

const telemetry = { limitBytes, body: v.strictObject({ events: listOf(telemetryEvent) }) }
const activity = { limitBytes, body: v.strictObject({ events: listOf(activityEvent) }) }
/**
 * Only the envelope and the event_id are checked here. The loose object keeps the other keys,
 * which the full schema needs later, and the id is required because a rejection has to name its
 * event.
 */
const observations = {
  limitBytes,
  body: v.strictObject({ schema_version: v.literal(2), events: listOf(v.looseObject({ event_id: textUpTo(128) })) }),
}

interface ReportRouteDependencies {
  sessions: Sessions
  reports: Reports
}

export function reportRoutes({ sessions, reports }: ReportRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required }
  return [
    writingRoute('POST /api/v1/telemetry/events', { ...signedIn, ...telemetry }, ({ caller, body }) =>
      json(reports.store('telemetry', caller.accountId, body.events)),
    ),

    writingRoute('POST /api/v1/telemetry/activity-events', { ...signedIn, ...activity }, ({ caller, body }) => {
      // The clock is asked once for each event, and the expired ones are those that the filter
      // left out. Asking again could put an event on the edge into both lists or neither.
      const fresh = body.events.filter(event => !reports.isExpired(event))
      const expired = body.events.filter(event => !fresh.includes(event)).map(({ event_id }) => event_id)
      return json({ ...reports.store('activity', caller.accountId, fresh), expired, ignored: [] })
    }),

    route('GET /api/v1/observability/config', {}, () =>
      json({ enabled: true, schema_version: 2, schema_revision: 2, supported_events: supportedObservations }),
    ),

    writingRoute('POST /api/v1/observability/batches', { ...signedIn, ...observations }, ({ caller, body }) =>
      json(takeObservations(reports, caller.accountId, body.events)),
    ),

    writingRoute('POST /api/v1/observability/anonymous-reports', observations, ({ body }) =>
      json(takeObservations(reports, undefined, body.events)),
    ),
  ]
}

/**
 * Without the key in the schema, an anonymous report that names an account session is rejected.
 */
const anonymousObservation = v.omit(observation, ['account_session_id'])

/** Each event is judged alone, so that one bad record doesn't cost the rest of its batch. */
function takeObservations(reports: Reports, accountId: number | undefined, events: { event_id: string }[]) {
  const schema = accountId ? observation : anonymousObservation
  // Just the issues are kept from the parse. What gets stored is the event as it was sent.
  const judged = events.map(event => ({ event, issues: v.safeParse(schema, event).issues }))
  const sound = judged.filter(({ issues }) => !issues).map(({ event }) => event)
  // An event without issues gives an empty list, which flatMap drops, so the rejections keep the
  // order of the batch.
  const rejected = judged.flatMap(({ event: { event_id }, issues }) =>
    issues ? [{ event_id, code: 'EVENT_FIELDS_INVALID', message: complaints('event', issues) }] : [],
  )
  for (const rejection of rejected) reports.noteRejection(accountId, rejection)
  return { schema_version: 2, ...reports.store('observation', accountId, sound), rejected }
}
