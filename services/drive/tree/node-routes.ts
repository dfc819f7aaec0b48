/*
 * Declares the routes for usage, listings, single nodes, folders, moves, the recycle bin and
 * download tickets. The schemas check the form of a request, and the handlers pass the signed-in
 * account and the values on to the drive's objects, which check the rights. Replies translate
 * nodes into records for that account, since the owner flag and the effective permission differ
 * from one reader to the next.
 */
import * as v from 'valibot'
import { json } from '../../http/reply.ts'
import { type Route, route, writingRoute } from '../../http/route.ts'
import { digitsIn, hexId, integerIn, queryFlag, textUpTo, uuid } from '../../http/schemas.ts'
import type { Drive } from '../drive.ts'
import { refusal } from '../refusals.ts'
import { permissions } from '../rights/access.ts'
import { nodeName, ofNode, parentId, type SignedIn } from '../schemas.ts'

/**
 * Defaults are written as text because they pass through the same parsing as a query string. The
 * children route uses this schema too, and there the id in the path replaces any parent_id in the
 * query.
 */
const listing = v.strictObject({
  parent_id: v.optional(hexId),
  status: v.optional(v.picklist(['active', 'recycled']), 'active'),
  scope: v.optional(v.picklist(['owned', 'shared', 'all']), 'owned'),
  kind: v.optional(v.picklist(['file', 'folder'])),
  q: v.optional(textUpTo(255)),
  recursive: v.optional(queryFlag, 'false'),
  before: v.optional(hexId),
  limit: v.optional(digitsIn(1, 200), '50'),
})

const member = v.strictObject({ user_id: integerIn(1), permission: v.picklist(permissions) })

/**
 * The name is any string here, so that a bad one reaches typedName and gets its readable refusal.
 * If sharing is present it must list at least one member and say inherit: true.
 */
const newFolder = v.strictObject({
  operation_id: uuid,
  parent_id: parentId,
  name: v.string(),
  sharing: v.optional(v.strictObject({ members: v.pipe(v.array(member), v.nonEmpty()), inherit: v.literal(true) })),
})

/**
 * parent_id may be null but not left out. A client that only renames has to send the present
 * folder along, since null means the top level.
 */
const renaming = v.strictObject({ name: v.string(), parent_id: parentId })
const batchMove = v.strictObject({
  node_ids: v.pipe(v.array(hexId), v.nonEmpty(), v.maxLength(100)),
  parent_id: parentId,
})

const contentTicket = v.strictObject({
  agent_run_id: textUpTo(128),
  purpose: v.picklist(['read', 'reference', 'visualize', 'export']),
  version_id: v.optional(textUpTo(128)),
})

/** A person has typed it and reads the refusal, so that isn't left to the schema's wording. */
function typedName(name: string): string {
  if (!v.is(nodeName, name)) throw refusal('CLOUD_NAME_INVALID')
  return name
}

export function nodeRoutes({ access, listings, folders, tickets, quota }: Drive, signedIn: SignedIn): Route[] {
  const onNode = { ...signedIn, params: ofNode }
  return [
    route('GET /api/v1/drive/usage', signedIn, ({ caller }) => json(quota.usage(caller.accountId))),

    route('GET /api/v1/drive/nodes', { ...signedIn, query: listing }, ({ caller, query }) =>
      json(listings.page(caller.accountId, query)),
    ),

    route('GET /api/v1/drive/nodes/:nodeId/children', { ...onNode, query: listing }, ({ caller, params, query }) =>
      json(listings.page(caller.accountId, { ...query, parent_id: params.nodeId })),
    ),

    route('GET /api/v1/drive/nodes/:nodeId', onNode, ({ caller: { accountId }, params }) =>
      json(access.recordOf(accountId, access.require(accountId, params.nodeId, 'read'))),
    ),

    route('POST /api/v1/drive/folders', { ...signedIn, body: newFolder }, ({ caller: { accountId }, body }) => {
      // operation_id goes into Folders.create, which runs the creation under it.
      const { operation_id: operationId, parent_id: parentId, sharing } = body
      const name = typedName(body.name)
      // Without sharing this stays undefined, and create falls back to an empty list.
      const grants = sharing?.members.map(({ user_id, permission }) => ({ userId: user_id, permission }))
      return json(tickets.madeNode(accountId, folders.create(accountId, { operationId, parentId, name, grants })))
    }),

    writingRoute('PATCH /api/v1/drive/nodes/batch-move', { ...signedIn, body: batchMove }, ({ caller, body }) => {
      // One folder among the ids that the account can't edit refuses the whole batch.
      folders.move(caller.accountId, body.node_ids, body.parent_id)
      return json({})
    }),

    writingRoute('PATCH /api/v1/drive/nodes/:nodeId', { ...onNode, body: renaming }, ({ caller, params, body }) => {
      // Name and place change in one step, and typedName refuses a bad name before anything is
      // written.
      const node = folders.rename(caller.accountId, params.nodeId, typedName(body.name), body.parent_id)
      return json(access.recordOf(caller.accountId, node))
    }),

    ...(['recycle', 'restore', 'delete'] as const).map(action =>
      writingRoute(`POST /api/v1/drive/nodes/:nodeId/${action}`, onNode, ({ caller, params }) => {
        // The action is both the last part of the address and the name of the method on Folders,
        // so renaming such a method means changing the address or mapping the two.
        folders[action](caller.accountId, params.nodeId)
        return json({})
      }),
    ),

    route('POST /api/v1/drive/nodes/:nodeId/download', onNode, ({ caller, params }) =>
      json(tickets.download(caller.accountId, params.nodeId)),
    ),

    route('POST /api/v1/drive/nodes/:nodeId/content-ticket', { ...onNode, body: contentTicket }, call =>
      json(tickets.download(call.caller.accountId, call.params.nodeId, call.body.version_id)),
    ),
  ]
}
