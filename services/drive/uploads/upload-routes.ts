/*
 * Declares the HTTP routes that begin an upload and those that carry it on. To begin, a checked
 * body goes through contentOf to uploads, and the resulting version through tickets to the reply.
 * To carry on, the ids in the path and the caller's account lead uploads to the version, which is
 * then signed for, renewed, cancelled or completed. Routes that differ only in their path share
 * one handler.
 */
import * as v from 'valibot'
import type { Call, Caller } from '../../http/call.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { json } from '../../http/reply.ts'
import { kib } from '../../http/request.ts'
import { type Route, route, writingRoute } from '../../http/route.ts'
import { digitsIn, hexId, uuid } from '../../http/schemas.ts'
import { isoTime } from '../../store/durations.ts'
import type { Drive } from '../drive.ts'
import { ofNode, type SignedIn } from '../schemas.ts'
import * as schemas from './upload-schemas.ts'
import type { UploadName } from './uploads.ts'

/**
 * The handlers take both forms, and contentOf tells them apart by the part digests.
 */
type NewFile = v.InferOutput<typeof schemas.newFile | typeof schemas.newFileInParts>
type NewVersion = v.InferOutput<typeof schemas.newVersion | typeof schemas.newVersionInParts>
type UploadCall<More = unknown> = Call<Caller, UploadName & More, unknown, unknown>

/**
 * Both ids are optional because one schema serves paths that name a node, a version or both. The
 * handlers pass them on to uploads as they are.
 */
const ofUpload = v.object({ nodeId: v.optional(hexId), versionId: v.optional(hexId) })
/**
 * The highest part number depends on the upload, so tickets.part checks it.
 */
const ofPart = v.object({ ...ofUpload.entries, part: digitsIn(1) })
const ofOperation = v.object({ operationId: uuid })

/** Room for the digests of 10,000 parts. */
const limitBytes = 512 * kib

export function uploadRoutes(drive: Drive, signedIn: SignedIn): Route[] {
  return [...beginningRoutes(drive, signedIn), ...continuingRoutes(drive, signedIn)]
}

function beginningRoutes({ uploads, tickets }: Drive, signedIn: SignedIn): Route[] {
  // Adds a body schema and the size limit to the signed-in options. Body is inferred from the
  // schema, which gives the handlers a typed body.
  const taking = <Body>(body: v.GenericSchema<unknown, Body>) => ({ ...signedIn, body, limitBytes })
  // Serves single files, files in parts and the items of a batch. Repeating an operation_id leads
  // to the upload already made, so the ticket tells its present state.
  const beginFile = ({ accountId }: Caller, body: NewFile) =>
    tickets.upload(
      uploads.beginFile(accountId, { ...schemas.contentOf(body), parentId: body.parent_id, name: body.name }),
    )
  // The node id is a parameter of its own because one route has it in the path and the other in
  // the body.
  const beginVersion = ({ accountId }: Caller, nodeId: string, body: NewVersion) =>
    tickets.upload(
      uploads.beginVersion(accountId, { ...schemas.contentOf(body), nodeId, followsId: body.expected_version_id }),
    )
  return [
    route('GET /api/v1/drive/transfers/capabilities', signedIn, () => json(schemas.capabilities)),

    route('POST /api/v1/drive/transfers/preflight', taking(schemas.plannedUploads), ({ caller, body }) =>
      json({ groups: uploads.preflight(caller.accountId, body.items) }),
    ),

    writingRoute('POST /api/v1/drive/transfers/prepare', taking(schemas.newFiles), ({ caller, body }) => {
      // Items are begun in turn, so each finds the space that those before it have left: with 5
      // bytes free, a first file of 3 leaves 2, and a second of 3 is refused. The operation_id
      // tells the client which file an outcome belongs to.
      const prepare = (item: NewFile) => ({
        operation_id: item.operation_id,
        ...outcomeOf(() => beginFile(caller, item)),
      })
      return json({ items: body.items.map(prepare) })
    }),

    route('POST /api/v1/drive/uploads', taking(schemas.newFile), ({ caller, body }) => json(beginFile(caller, body))),

    route('POST /api/v1/drive/multipart', taking(schemas.newFileInParts), ({ caller, body }) =>
      json(beginFile(caller, body)),
    ),

    route('POST /api/v1/drive/nodes/:nodeId/versions', { ...taking(schemas.newVersion), params: ofNode }, call =>
      json(beginVersion(call.caller, call.params.nodeId, call.body)),
    ),

    route('POST /api/v1/drive/multipart/versions', taking(schemas.newVersionInParts), ({ caller, body }) =>
      json(beginVersion(caller, body.node_id, body)),
    ),
  ]
}

function continuingRoutes({ uploads, versions, tickets }: Drive, signedIn: SignedIn): Route[] {
  const onUpload = { ...signedIn, params: ofUpload }
  const onPart = { ...signedIn, params: ofPart }
  // The upload is looked up for the caller as a pending one before anything is signed.
  const signPart = ({ caller, params }: UploadCall<{ part: number }>) =>
    json(tickets.part(uploads.readPending(caller.accountId, params), params.part))
  const renew = ({ caller, params }: UploadCall) =>
    json({ expires_at: isoTime(versions.renew(uploads.readPending(caller.accountId, params))) })
  const cancel = ({ caller, params }: UploadCall) => json(uploads.cancel(caller.accountId, params))
  // Whether the reply has a version is decided by the upload being the first of its node, not by
  // the path that was called.
  const complete = ({ caller, params }: UploadCall) => json(tickets.receipt(uploads.complete(caller.accountId, params)))
  return [
    route('GET /api/v1/drive/transfers/operations/:operationId', { ...signedIn, params: ofOperation }, call =>
      json(tickets.operation(call.caller.accountId, call.params.operationId)),
    ),
    route('POST /api/v1/drive/multipart/:nodeId/parts/:part', onPart, signPart),
    route('POST /api/v1/drive/multipart/versions/:versionId/parts/:part', onPart, signPart),
    writingRoute('POST /api/v1/drive/transfers/node/:nodeId/renew', onUpload, renew),
    writingRoute('POST /api/v1/drive/transfers/version/:versionId/renew', onUpload, renew),
    writingRoute('POST /api/v1/drive/transfers/node/:nodeId/cancel', onUpload, cancel),
    writingRoute('POST /api/v1/drive/transfers/version/:versionId/cancel', onUpload, cancel),
    writingRoute('POST /api/v1/drive/uploads/:nodeId/abort', onUpload, cancel),
    writingRoute('POST /api/v1/drive/uploads/:nodeId/complete', onUpload, complete),
    writingRoute('POST /api/v1/drive/multipart/:nodeId/complete', onUpload, complete),
    writingRoute('POST /api/v1/drive/nodes/:nodeId/versions/:versionId/complete', onUpload, complete),
    writingRoute('POST /api/v1/drive/multipart/versions/:nodeId/:versionId/complete', onUpload, complete),
  ]
}

/** One file of a batch is refused without the others. */
function outcomeOf(begin: () => object) {
  // This works because begin is synchronous. A promise would be returned as the ticket, and its
  // rejection would miss the catch.
  try {
    return { ok: true, ticket: begin() }
  } catch (error) {
    // Refusals alone become the outcome of one file. Another error is thrown on and fails the
    // whole request.
    if (error instanceof HttpRefusal) return { ok: false, error: error.detail }
    throw error
  }
}
