/*
 * The API through which a QA desktop joins a run, watches it and reports that it has let go. The
 * exchange needs a ticket; the other routes need a token in a header, which leads to the run for
 * the panel or to the binding for cleanup. After joining, a desktop reads its revocation, sends an
 * execution receipt for that generation and, once the run is destroyed, a device receipt for the
 * cleanup job.
 */
import * as v from 'valibot'
import { codeLifetimeMs } from '../account/phone-codes.ts'
import type { RecentActivity } from '../developers/recent-activity.ts'
import type { RoutedRequest } from '../http/call.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { json } from '../http/reply.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { hexId, integerIn, textUpTo } from '../http/schemas.ts'
import { wholeSeconds } from '../store/durations.ts'
import { pairingSchema, type QaBindings } from './qa-bindings.ts'
import type { QaRuns } from './qa-runs.ts'

const params = v.object({ id: hexId })
const receipt = { state: v.picklist(['stopped', 'unconfirmed']), build_id: v.literal('vrd-qa') }
/**
 * The pairing fields lie beside `ticket` in the body, not in an object of their own; the handler
 * gathers them again with a rest pattern.
 */
const join = { body: v.strictObject({ ticket: textUpTo(128), ...pairingSchema.entries }) }
const executionReceipt = { params, body: v.strictObject({ ...receipt, generation: integerIn(1) }) }
const deviceReceipt = {
  params,
  body: v.strictObject({ ...receipt, binding_id: hexId, account_ids: v.array(integerIn(1)) }),
}

interface QaRouteDependencies {
  qaRuns: QaRuns
  qaBindings: QaBindings
  activity: RecentActivity
}

export function qaRoutes({ qaRuns, qaBindings, activity }: QaRouteDependencies): Route[] {
  // A missing header turns into the text `undefined`, which is refused like any other wrong token.
  const runOf = (id: string, { headers }: RoutedRequest) => qaBindings.requirePanel(id, String(headers['x-qa-panel']))
  const bindingOf = (id: string, { headers }: RoutedRequest) =>
    qaBindings.requireCleanup(id, String(headers['x-qa-cleanup']))
  return [
    writingRoute('POST /api/qa/v1/joins/exchange', join, ({ body: { ticket, ...pairing } }) =>
      json(qaBindings.exchange(ticket, pairing)),
    ),

    route('GET /api/qa/v1/runs/:id/panel', { params }, call =>
      json(qaRuns.record(runOf(call.params.id, call.request))),
    ),

    route('GET /api/qa/v1/runs/:id/panel/inbox', { params }, call => {
      const run = runOf(call.params.id, call.request)
      // Only messages to the run's own number are shown. The guest account has a different number.
      const messages = activity.textMessages.filter(({ phone }) => phone === run.phone)
      return json({
        items: messages.map(({ code, sentAt }) => ({ code, expires_at: wholeSeconds(sentAt + codeLifetimeMs) })),
      })
    }),

    route('GET /api/qa/v1/installations/:id/revocations', { params }, call =>
      json(qaBindings.revocation(bindingOf(call.params.id, call.request))),
    ),

    writingRoute('POST /api/qa/v1/installations/:id/execution-receipt', executionReceipt, call => {
      const binding = bindingOf(call.params.id, call.request)
      const { revoked, generation } = qaBindings.revocation(binding)
      // Revoking raises the generation, for example from 1 to 2, so the receipt must name 2. While
      // the run is open even the right generation is refused.
      if (!revoked || generation !== call.body.generation) {
        throw new HttpRefusal(409, 'QA_GENERATION_MISMATCH', 'There is no revocation of this generation')
      }
      // An `unconfirmed` receipt is acknowledged too, but the binding still counts as running and
      // keeps the run from closing.
      if (call.body.state === 'stopped') qaBindings.noteStopped(binding)
      return json({ status: 'received' })
    }),

    route('POST /api/qa/v1/cleanup-jobs/:id/device-receipts', deviceReceipt, call => {
      const { cleanup_job_id } = qaBindings.revocation(bindingOf(call.body.binding_id, call.request))
      // The job id is null until the run is destroyed, so before that no id matches.
      if (cleanup_job_id !== call.params.id) throw new HttpRefusal(404, 'QA_JOB_NOT_FOUND', 'There is no such job')
      return json({ status: 'received' })
    }),
  ]
}
