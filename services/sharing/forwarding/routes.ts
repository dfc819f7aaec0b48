/*
 * Declares the HTTP routes that hand messages on, either as separate messages or merged into one
 * snapshot. The client posts its chosen ids to `forward-source`, returns the revision it received
 * when it creates a batch or a snapshot, and then posts to `next` until the work is done. Handlers
 * resolve the caller's membership where the path names a conversation, leave the work to the
 * services and wrap the result as JSON.
 */
import * as v from 'valibot'
import {
  anyMessageId,
  base,
  directParams,
  directPath,
  groupParams,
  groupPath,
  idOf,
} from '../../collaboration/addresses.ts'
import { signedIn } from '../../collaboration/route-dependencies.ts'
import type { Caller } from '../../http/call.ts'
import { json } from '../../http/reply.ts'
import { creatingRoute, type Route, route } from '../../http/route.ts'
import { digest, listOf, note, title } from '../limits.ts'
import type { SharingRouteDependencies } from '../sharing.ts'
import { snapshotParams, snapshotPath, writing } from '../snapshots/routes.ts'
import { preparationJson } from '../snapshots/snapshots.ts'
import { noFields, stepRequest } from '../steps.ts'
import { batchJson } from './forward-batches.ts'

const batchPath = `${base}/direct-forward-batches/:id`

const message_ids = listOf(anyMessageId)
/**
 * Shared by batches and merged records. The revision ties the request to what the client was
 * shown, and a differing one is refused when the work begins.
 */
const choice = { message_ids, revision: digest, note }

/**
 * The kind decides which sort of id `target_id` must be. It matters only here, since `begin` takes
 * the id without the kind.
 */
const newBatch = v.variant('target_kind', [
  v.strictObject({ ...choice, target_kind: v.literal('friend'), target_id: idOf('friendship') }),
  v.strictObject({ ...choice, target_kind: v.literal('group'), target_id: idOf('group') }),
])

export function forwardingRoutes(dependencies: SharingRouteDependencies): Route[] {
  return [
    ...conversationRoutes(dependencies, directPath, directParams),
    ...conversationRoutes(dependencies, groupPath, groupParams),
    ...batchRoutes(dependencies),
    ...mergingRoutes(dependencies),
  ]
}

/**
 * Used once for direct and once for group conversations, which differ only in path and parameters.
 */
function conversationRoutes(
  dependencies: SharingRouteDependencies,
  path: `/${string}`,
  params: v.GenericSchema<unknown, { id: string }>,
): Route[] {
  const { conversations, forwardSources, forwardBatches } = dependencies
  const describing = { ...writing(dependencies), params, body: v.strictObject({ message_ids }) }
  const forwarding = { ...writing(dependencies, 'direct_forward'), params, body: newBatch }
  return [
    // A read, which the client repeats under the same key in order to see what has changed.
    route(`POST ${path}/forward-source`, describing, ({ caller, params, body }) =>
      json(forwardSources.sourceJson(conversations.requireMember(params.id, caller.accountId), body.message_ids)),
    ),

    creatingRoute(`POST ${path}/forward-batches`, forwarding, {
      // Yields just the new id, from which `show` reads the batch back for its answer.
      create: ({ caller, params, body }) =>
        forwardBatches.begin(conversations.requireMember(params.id, caller.accountId), body),
      show: ({ caller }, id) => json(batchJson(forwardBatches.read(caller.accountId, id))),
    }),
  ]
}

function batchRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { forwardBatches } = dependencies
  const params = v.object({ id: idOf('forward_batch') })
  // `expected_index` should be the `next_index` of the last answer. A request repeated after a
  // lost reply then names a step already taken, and its item is not sent twice.
  const stepping = { ...writing(dependencies, 'direct_forward'), params, body: stepRequest }
  return [
    route(`GET ${batchPath}`, { ...signedIn(dependencies), params }, ({ caller, params }) =>
      json(batchJson(forwardBatches.read(caller.accountId, params.id))),
    ),
    route(`POST ${batchPath}/next`, stepping, ({ caller, params, body }) =>
      json(batchJson(forwardBatches.step(caller.accountId, params.id, body.expected_index))),
    ),
    route(`POST ${batchPath}/cancel`, { ...writing(dependencies), params, body: noFields }, ({ caller, params }) =>
      json(batchJson(forwardBatches.cancel(caller.accountId, params.id))),
    ),
  ]
}

/**
 * Only direct conversations can be merged here. Later steps need no conversation in their path,
 * because the snapshot's plan holds its id.
 */
function mergingRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { conversations, snapshots, mergedRecords } = dependencies
  const sender = writing(dependencies, 'direct_merged')
  const merging = { ...sender, params: directParams, body: v.strictObject({ ...choice, title }) }
  const reading = { ...signedIn(dependencies, 'direct_merged'), params: snapshotParams }
  const stepping = { ...sender, params: snapshotParams, body: stepRequest }
  // Serves both the creating route and the later GET, so the two answer in the same form.
  const show = ({ caller }: { caller: Caller }, id: string) =>
    json(preparationJson(snapshots.readOwn(caller.accountId, id, 'direct_record')))
  return [
    creatingRoute(`POST ${directPath}/snapshot`, merging, {
      create: ({ caller, params, body }) =>
        mergedRecords.begin(conversations.requireMember(params.id, caller.accountId), body),
      show,
    }),
    route(`GET ${snapshotPath}/direct-record`, reading, call => show(call, call.params.id)),
    route(`POST ${snapshotPath}/direct-record/next`, stepping, ({ caller, params, body }) =>
      json(preparationJson(mergedRecords.step(caller.accountId, params.id, body.expected_index))),
    ),
  ]
}
