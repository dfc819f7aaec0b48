/*
 * Maps HTTP requests onto deliveries, received shares and library copies. Schemas check the
 * parameters and bodies first, then the handlers call the services with the caller's account id
 * and shape the result as snake_case JSON or a chunked stream. Sending goes from creating to
 * publishing, while reading opens the share again on each request. The services decide who may see
 * or change what; the handlers here add the checks on capabilities and on the kind of snapshot.
 */
import * as v from 'valibot'
import { base, idOf } from '../../collaboration/addresses.ts'
import { signedIn } from '../../collaboration/route-dependencies.ts'
import type { Caller } from '../../http/call.ts'
import { chunked, json } from '../../http/reply.ts'
import { creatingRoute, type Route, route } from '../../http/route.ts'
import { matching, timestamp } from '../../http/schemas.ts'
import { refusal } from '../refusals.ts'
import type { SharingRouteDependencies } from '../sharing.ts'
import { writing } from '../snapshots/routes.ts'
import { noFields, stepRequest } from '../steps.ts'
import { type Permission, receiptsOf } from './deliveries.ts'
import { copyJson } from './library-copies.ts'
import { contentJson, fileOf, pictureOf, requirePermission } from './received-shares.ts'
import type { Receipt } from './recipients.ts'

const sharePath = `${base}/shares/:id`
const copyPath = `${base}/library-copies/:id`

/**
 * One to five indexes from 0 to 99, joined by underscores and without leading zeros: `0_2` and
 * `12` pass, `01` and `100` don't. This also bounds how deep a read goes into nested records.
 */
const nestedPath = matching(/^[1-9]?\d(_[1-9]?\d){0,4}$/)
const shareParams = v.object({ id: idOf('delivery') })
const readParams = v.object({ ...shareParams.entries, nested: v.optional(nestedPath) })
const fileParams = v.object({ ...readParams.entries, artifactId: idOf('artifact') })

/**
 * `allow_copy` must be sent and must be false. `expires_at` must be sent too: null means no
 * expiry, and a timestamp becomes milliseconds since 1970.
 */
const terms = {
  snapshot_id: idOf('snapshot'),
  allow_copy: v.literal(false),
  allow_forward: v.optional(v.boolean()),
  allow_save_copy: v.optional(v.boolean()),
  allow_download: v.boolean(),
  expires_at: v.nullable(v.pipe(timestamp, v.transform(Date.parse))),
}

/**
 * `recipient_type` selects the schema, so a friend needs a friendship id and a group needs a group
 * id. Strict objects refuse unknown fields, so a misspelt permission fails instead of being
 * silently ignored.
 */
const newDelivery = v.variant('recipient_type', [
  v.strictObject({ ...terms, recipient_type: v.literal('friend'), recipient_id: idOf('friendship') }),
  v.strictObject({ ...terms, recipient_type: v.literal('research_group'), recipient_id: idOf('group') }),
])

export function deliveryRoutes(dependencies: SharingRouteDependencies): Route[] {
  return [
    ...sendingRoutes(dependencies),
    ...publicationRoutes(dependencies),
    ...readingRoutes(dependencies, sharePath),
    ...readingRoutes(dependencies, `${sharePath}/nested/:nested`),
    ...copyRoutes(dependencies),
  ]
}

function sendingRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { deliveries, snapshots, capabilities } = dependencies
  const revoking = { ...writing(dependencies), params: shareParams, body: noFields }
  // Tells whether this delivery itself was revoked. It stays `active` when the delivery has
  // expired or when a parent was revoked.
  const show = ({ caller }: { caller: Caller }, id: string) =>
    json({
      delivery_id: id,
      status: deliveries.readOwn(caller.accountId, id).revokedAt === null ? 'active' : 'revoked',
    })

  function create({ caller, body }: { caller: Caller; body: v.InferOutput<typeof newDelivery> }): string {
    const { snapshot_id: snapshotId, recipient_id: recipientId, expires_at: expiresAt } = body
    // Each optional feature that the body asks for needs its capability, and all of these checks
    // run before anything is stored.
    if (expiresAt === null) capabilities.require('permanent_shares')
    if (body.allow_forward) capabilities.require('direct_forward')
    if (body.allow_save_copy) {
      capabilities.require('save_copy')
      // Saving to a library works for these two kinds alone. Reading the snapshot as the caller's
      // own also refuses one that belongs to somebody else.
      const { kind } = snapshots.readOwn(caller.accountId, snapshotId)
      if (kind !== 'local_files' && kind !== 'library_objects') throw refusal('SHARE_FORM_CONFLICT')
    }
    const names: Permission[] = ['download', 'forward', 'save_copy']
    // Each name leads to its field, such as `save_copy` to `allow_save_copy`. A body with download
    // true, save_copy true and no `allow_forward` gives `['download', 'save_copy']`; a missing
    // field counts as false.
    const permissions = names.filter(name => body[`allow_${name}`])
    return deliveries.create(caller.accountId, { snapshotId, recipientId, permissions, expiresAt })
  }

  return [
    creatingRoute(
      `POST ${base}/shares`,
      { ...writing(dependencies, 'publication'), body: newDelivery },
      { create, show },
    ),

    route(`POST ${sharePath}/revoke`, revoking, call => {
      deliveries.revoke(call.caller.accountId, call.params.id)
      // Reads the row after the change, so the reply says `revoked`, also when the call is
      // repeated.
      return show(call, call.params.id)
    }),
  ]
}

function publicationRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { deliveries } = dependencies
  const asking = { ...signedIn(dependencies), params: shareParams }
  const asCard = { ...writing(dependencies, 'publication'), params: shareParams, body: noFields }
  // The later spread replaces what both sets share, so this route asks for the attachment
  // capability in place of the card's.
  const asFile = { ...asCard, ...writing(dependencies, 'single_file_attachment') }
  // Each form has a POST that publishes and a GET that reports, with the same reply shape.
  // Repeating the POST returns the first receipts. A GET for the form that wasn't used is refused,
  // while an unpublished delivery answers `not_published`.
  return [
    route(`POST ${sharePath}/publish`, asCard, ({ caller, params: { id } }) =>
      json(cardJson(id, deliveries.publish(caller.accountId, id, 'card'))),
    ),
    route(`GET ${sharePath}/publication`, asking, ({ caller, params: { id } }) =>
      json(cardJson(id, receiptsOf(deliveries.readOwn(caller.accountId, id), 'card'))),
    ),
    route(`POST ${sharePath}/publish-attachment`, asFile, ({ caller, params: { id } }) =>
      json(attachmentJson(id, deliveries.publish(caller.accountId, id, 'attachment'))),
    ),
    route(`GET ${sharePath}/attachment-publication`, asking, ({ caller, params: { id } }) =>
      json(attachmentJson(id, receiptsOf(deliveries.readOwn(caller.accountId, id), 'attachment'))),
    ),
  ]
}

/**
 * A card is a single message, so the first receipt is the only one. Without it the four fields are
 * sent as null, so the reply has the same keys either way.
 */
function cardJson(delivery_id: string, [receipt]: Receipt[]) {
  const nothing = { message_id: null, conversation_id: null, sequence_no: null, created_at: null }
  const status = receipt ? 'published' : 'not_published'
  return { schema_version: 'virconnect.share-publication/v1', delivery_id, status, ...(receipt ?? nothing) }
}

/**
 * Lists all receipts, because an attachment may be followed by its note as a second message.
 */
function attachmentJson(delivery_id: string, messages: Receipt[]) {
  const status = messages.length > 0 ? 'published' : 'not_published'
  return { schema_version: 'virconnect.attachment-publication/v1', delivery_id, status, messages }
}

/**
 * Called twice, for the share itself and for a record nested in it. On the plain path `nested` is
 * undefined, so `open` falls back to the whole share.
 */
function readingRoutes(dependencies: SharingRouteDependencies, path: `/${string}`): Route[] {
  const { receivedShares, artifacts } = dependencies
  const ofFile = { ...signedIn(dependencies), params: fileParams }
  const open = ({ caller, params }: { caller: Caller; params: v.InferOutput<typeof readParams> }) =>
    receivedShares.open(caller.accountId, params.id, params.nested)
  return [
    route(`GET ${path}/content`, { ...signedIn(dependencies), params: readParams }, call =>
      json(contentJson(open(call))),
    ),

    route(`GET ${path}/files/:artifactId`, ofFile, call => {
      // The permission is checked before the file is looked up, so a reader who may not download
      // can't find out which artifact ids exist.
      const file = fileOf(requirePermission(open(call), 'download'), call.params.artifactId)
      // Clients read no more than 8 MiB of a reply that is typed as JSON.
      return chunked('application/octet-stream', file.size_bytes, artifacts.stream(file))
    }),

    route(`GET ${path}/images/:artifactId`, ofFile, call => {
      // Needs no download permission, but `pictureOf` accepts just the artifacts that a message
      // shows as an image.
      const picture = pictureOf(open(call), call.params.artifactId)
      return chunked(picture.mime_type, picture.size_bytes, artifacts.stream(picture))
    }),
  ]
}

function copyRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { libraryCopies } = dependencies
  const params = v.object({ id: idOf('library_copy') })
  const saving = writing(dependencies, 'save_copy')
  // `nested_path` must be present, and an empty string stands for the share itself. The path is
  // stored with the copy, so later steps don't send it again.
  const body = v.strictObject({ nested_path: v.union([v.literal(''), nestedPath]) })
  const show = ({ caller }: { caller: Caller }, id: string) => json(copyJson(libraryCopies.read(caller.accountId, id)))
  // The client begins a copy, then posts `next` with the last `next_index` until the status is
  // `completed`. Beginning and stepping ask for the `save_copy` capability; cancelling doesn't, so
  // a copy can still be ended without it.
  return [
    creatingRoute(
      `POST ${sharePath}/library-copy`,
      { ...saving, params: shareParams, body },
      { create: call => libraryCopies.begin(call.caller.accountId, call.params.id, call.body.nested_path), show },
    ),
    route(`GET ${copyPath}`, { ...signedIn(dependencies), params }, call => show(call, call.params.id)),
    route(`POST ${copyPath}/next`, { ...saving, params, body: stepRequest }, call =>
      json(copyJson(libraryCopies.step(call.caller.accountId, call.params.id, call.body.expected_index))),
    ),
    route(`POST ${copyPath}/cancel`, { ...writing(dependencies), params, body: noFields }, call =>
      json(copyJson(libraryCopies.cancel(call.caller.accountId, call.params.id))),
    ),
  ]
}
