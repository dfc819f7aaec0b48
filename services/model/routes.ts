/*
 * Exposes the gateway over HTTP: the list of models, a streamed answer, and the resuming, lookup
 * and cancelling of requests. Each handler gets the signed-in caller and passes the account's id
 * on with the request's. Posting a request starts its stream at event 0, and the id in the reply's
 * headers is what the later calls put into their path. A caller who lost even those headers can
 * look the request up by its idempotency key.
 */
import * as v from 'valibot'
import type { Caller } from '../http/call.ts'
import { eventStream, json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route } from '../http/route.ts'
import { checked, digitsIn, matching } from '../http/schemas.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Gateway } from './gateway.ts'
import { defaultModelId } from './model-entry.ts'
import { modelRequest } from './model-request.ts'

const base = '/api/model/v1'
const recoveryHeader = 'x-vrd-stream-recovery'
/**
 * One pattern serves both the header and the lookup query, so a key that was accepted when posting
 * can also be looked up. The hexadecimal digits must be lower case.
 */
const recoveryKey = matching(/^recovery:[a-f0-9]{64}$/)

const streamHeaders = v.object({ accept: v.literal('text/event-stream') })
const resumableHeaders = v.object({
  ...streamHeaders.entries,
  [recoveryHeader]: v.literal('v1'),
  'x-vrd-gateway-error-contract': v.literal('2'),
  'idempotency-key': recoveryKey,
})

const params = v.object({ id: v.string() })
const ask = { headers: streamHeaders, body: modelRequest, limitBytes: 48 * mib }
/**
 * `after` is the number of the last event that the client has: with 12, the stream goes on at 13.
 */
const resume = { headers: resumableHeaders, params, query: v.strictObject({ after: digitsIn(0) }) }
const lookup = { query: v.strictObject({ idempotency_key: recoveryKey }) }

interface ModelRouteDependencies {
  sessions: { required(token: string | undefined): Caller }
  memberships: Memberships
  gateway: Gateway
}

export function modelRoutes({ sessions, memberships, gateway }: ModelRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required }
  return [
    route(`GET ${base}/models`, signedIn, ({ caller }) => {
      memberships.requireTier(caller.accountId)
      const { entries, capabilities } = gateway.model
      // The same entries go out under two names, so a change to the list reaches readers of
      // either.
      return json({ vrd_models: entries, data: entries, default_model: defaultModelId, capabilities })
    }),

    route(`POST ${base}/responses`, { ...signedIn, ...ask }, ({ caller, body, request }) => {
      // The mere presence of the header decides. With any value but `v1`, or without a valid key,
      // the request is refused before the gateway accepts it, rather than treated as one that
      // can't be resumed.
      const isResumable = recoveryHeader in request.headers
      if (isResumable) checked('headers', resumableHeaders, request.headers)
      const id = gateway.accept(caller.accountId, body, request)
      // Nobody will come back for a stream that can't be resumed.
      if (!isResumable) request.signal.addEventListener('abort', () => gateway.stop(id))
      return eventStream(gateway.events(caller.accountId, id, 0, request.signal), receiptHeaders(id, isResumable))
    }),

    route(`GET ${base}/requests/:id/events`, { ...signedIn, ...resume }, ({ caller, params, query, request }) =>
      eventStream(gateway.events(caller.accountId, params.id, query.after, request.signal), receiptHeaders(params.id)),
    ),

    route(`GET ${base}/requests/lookup`, { ...signedIn, ...lookup }, ({ caller, query }) =>
      json(gateway.lookUp(caller.accountId, query.idempotency_key)),
    ),

    route(`POST ${base}/requests/:id/cancel`, { ...signedIn, params }, async ({ caller, params, request }) =>
      json(await gateway.cancel(caller.accountId, params.id, request.signal)),
    ),
  ]
}

/**
 * The default serves the resuming route, whose header schema already demands recovery. When false,
 * the spread adds nothing and only the id is sent.
 */
function receiptHeaders(id: string, isResumable = true) {
  return { 'x-virelo-request-id': id, ...(isResumable && { [recoveryHeader]: 'v1' }) }
}
