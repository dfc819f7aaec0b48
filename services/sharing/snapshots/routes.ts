/*
 * Declares the HTTP routes that make, fill, show and revoke snapshots of agent text, agent
 * records, local files and library objects. Agent snapshots arrive whole and are active at once,
 * whereas local files and library objects are begun first and then filled by further requests.
 * Handlers pass `caller.accountId` to the stores, which decide whether the snapshot belongs to
 * that account. Each creating route pairs a `create`, which gives an id, with a `show`, which
 * builds the reply from that id, and the later routes of the same kind mostly reuse that `show`.
 */
import * as v from 'valibot'
import { base, idOf } from '../../collaboration/addresses.ts'
import type { Capability } from '../../collaboration/capabilities.ts'
import { keyed, signedIn } from '../../collaboration/route-dependencies.ts'
import type { Caller } from '../../http/call.ts'
import { json } from '../../http/reply.ts'
import { mib } from '../../http/request.ts'
import { creatingRoute, type Route, route } from '../../http/route.ts'
import { largestFileBytes } from '../limits.ts'
import type { SharingRouteDependencies } from '../sharing.ts'
import { noFields, stepRequest } from '../steps.ts'
import { agentRecord, agentRecordContent, agentText } from './agent-content.ts'
import { folderManifest } from './folder-snapshots.ts'
import { libraryChoice } from './library-snapshots.ts'
import { libraryObjects } from './library-sources.ts'
import { preparationJson } from './snapshots.ts'

export const snapshotPath = `${base}/snapshots/:id`
export const snapshotParams = v.object({ id: idOf('snapshot') })

/**
 * Options for a route that needs both a signed-in caller and a key. `keyed` is spread last, so its
 * fields win over any of the same name from `signedIn`.
 */
export const writing = (dependencies: SharingRouteDependencies, capability?: Capability) => ({
  ...signedIn(dependencies, capability),
  ...keyed,
})

export function snapshotRoutes(dependencies: SharingRouteDependencies): Route[] {
  // Names no capability, unlike the creating routes, and no kind either: one route revokes a
  // snapshot of any kind.
  const revoking = { ...writing(dependencies), params: snapshotParams, body: noFields }
  return [
    ...agentRoutes(dependencies),
    ...folderRoutes(dependencies),
    ...libraryRoutes(dependencies),
    route(`POST ${snapshotPath}/revoke`, revoking, ({ caller, params }) => {
      // Throws unless the caller owns such a snapshot, so the reply below is reached only after
      // the update. Its status is written out because a revoked snapshot can't be read back:
      // `readOwn` would refuse it.
      dependencies.snapshots.revoke(caller.accountId, params.id)
      return json({ snapshot_id: params.id, status: 'revoked' })
    }),
  ]
}

function agentRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { snapshots, artifacts, capabilities } = dependencies
  const text = { ...writing(dependencies, 'agent_text_snapshot'), body: agentText, limitBytes: 2 * mib }
  const record = { ...writing(dependencies, 'agent_record_snapshot'), body: agentRecord, limitBytes: 14 * mib }
  // `create` gives only an id, so the status is read from the stored row. A snapshot that has been
  // revoked by then is refused instead of shown.
  const show = ({ caller }: { caller: Caller }, id: string) =>
    json({ snapshot_id: id, status: snapshots.readOwn(caller.accountId, id).status })
  return [
    creatingRoute(`POST ${base}/snapshots/agent-text`, text, {
      create({ caller, body: { title, note, messages, source_context } }) {
        // Source context needs this second capability besides the one for the route, and only when
        // it is sent. The check comes before `create`, so that a refusal leaves no row behind.
        if (source_context) capabilities.require('agent_source_context')
        const content = { messages, source_context }
        return snapshots.create(caller.accountId, { kind: 'agent_text', title, note, content })
      },
      show,
    }),

    creatingRoute(`POST ${base}/snapshots/agent-record`, record, {
      create({ caller, body }) {
        if (body.source_context) capabilities.require('agent_source_context')
        const content = agentRecordContent(artifacts, body)
        // Passing `content` and not `plan` is what makes the snapshot active at once.
        return snapshots.create(caller.accountId, { kind: 'agent_record', title: body.title, note: body.note, content })
      },
      show,
    }),
  ]
}

function folderRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { folderSnapshots } = dependencies
  const sender = writing(dependencies, 'local_files_snapshot')
  const finalizing = { ...sender, params: snapshotParams, body: noFields }
  // Spreads the entries of `snapshotParams`, so that the snapshot id is checked here by the same
  // rule as on the other routes.
  const entryParams = v.object({ ...snapshotParams.entries, entryId: idOf('entry') })
  // `as const` keeps `binary` typed as the literal `true`, which would otherwise widen to
  // `boolean`. The handler takes the bytes from `call.request.body`, as there is no schema for a
  // body.
  const uploading = { ...sender, params: entryParams, binary: true, limitBytes: largestFileBytes } as const
  const show = ({ caller }: { caller: Caller }, id: string) => json(folderSnapshots.progressJson(caller.accountId, id))
  return [
    creatingRoute(
      `POST ${base}/snapshots/local-files`,
      { ...sender, body: folderManifest, limitBytes: mib },
      { create: ({ caller, body }) => folderSnapshots.begin(caller.accountId, body), show },
    ),

    route(`POST ${snapshotPath}/local-files/finalize`, finalizing, call => {
      folderSnapshots.finalize(call.caller.accountId, call.params.id)
      return show(call, call.params.id)
    }),

    route(`POST ${snapshotPath}/local-files/:entryId`, uploading, call => {
      folderSnapshots.upload(call.caller.accountId, call.params.id, call.params.entryId, call.request.body)
      return show(call, call.params.id)
    }),
  ]
}

function libraryRoutes(dependencies: SharingRouteDependencies): Route[] {
  const { snapshots, librarySources, librarySnapshots } = dependencies
  const sender = writing(dependencies, 'library_objects_snapshot')
  // Leaves out `keyed`, since this GET changes nothing.
  const reading = { ...signedIn(dependencies, 'library_objects_snapshot'), params: snapshotParams }
  const describing = { ...sender, body: v.strictObject({ objects: libraryObjects }) }
  // A client can send the `next_index` of the last reply as `expected_index`.
  const stepping = { ...sender, params: snapshotParams, body: stepRequest }
  // Names the kind, so the id of an agent or local files snapshot is answered with
  // SNAPSHOT_NOT_FOUND.
  const show = ({ caller }: { caller: Caller }, id: string) =>
    json(preparationJson(snapshots.readOwn(caller.accountId, id, 'library_objects')))
  return [
    // A read, which the client repeats under the same key in order to see what has changed.
    route(`POST ${base}/snapshots/library-source`, describing, async ({ caller, body }) =>
      json(await librarySources.sourceJson(caller.accountId, body.objects)),
    ),

    creatingRoute(
      `POST ${base}/snapshots/library-objects`,
      { ...sender, body: libraryChoice },
      { create: ({ caller, body }) => librarySnapshots.begin(caller.accountId, body), show },
    ),

    route(`GET ${snapshotPath}/library-objects`, reading, call => show(call, call.params.id)),

    route(`POST ${snapshotPath}/library-objects/next`, stepping, ({ caller, params, body }) =>
      json(preparationJson(librarySnapshots.step(caller.accountId, params.id, body.expected_index))),
    ),
  ]
}
