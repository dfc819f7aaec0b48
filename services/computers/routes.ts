/*
 * Serves the cloud computers over HTTP under one versioned base path, to signed-in callers. Where
 * the path names a computer, it is first read from the registry under the caller's account, and
 * then the intake, the pages or the attachments do the work. The views turn records into the
 * snake_case bodies that clients get. Three builders split the routes into those about the
 * account, those that ask for operations or look them up, and those that read or upload content.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { Caller } from '../http/call.ts'
import { json } from '../http/reply.ts'
import { kib } from '../http/request.ts'
import { type Route, route } from '../http/route.ts'
import { hexId, textUpTo } from '../http/schemas.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Relay } from '../relay/relay.ts'
import { attachmentLimitBytes } from './attachments.ts'
import { catalogueOf } from './catalogue.ts'
import type { Computers } from './computers.ts'
import { refusal } from './refusals.ts'
import * as schemas from './schemas.ts'
import { billingView, computerView, offerViews, receiptView, submissionView } from './views.ts'

/**
 * Passed whole to each of the three builders. The registry, meter, tariff, intake, ledger, pages
 * and attachments are all reached through `computers`.
 */
interface RouteDependencies {
  sessions: Sessions
  memberships: Memberships
  relay: Relay
  computers: Computers
  /** A computer doesn't know its plans, so it can't refuse to archive a project that has one. */
  hasActivePlan(computerId: string, projectId: string): boolean
  /**
   * In milliseconds, since the views divide it by `secondMs` to tell the server's time in seconds.
   */
  now(): number
}

/**
 * Just the part of a call that `computerOf` reads, so that routes with different bodies and
 * queries can all hand it theirs.
 */
type ComputerCall = { caller: Caller; params: { computer: string } }

const base = '/api/cloud-computers/v1'
const computerPath = `${base}/computers/:computer`
/**
 * `contentRoutes` spreads the entries of this schema to check a second id in the same path.
 */
const params = v.object({ computer: hexId })
/** A message of 12,000 Chinese characters, or a file that is saved. */
const limitBytes = 256 * kib

export function computerRoutes(dependencies: RouteDependencies): Route[] {
  return [accountRoutes, operationRoutes, contentRoutes].flatMap(routesOf => routesOf(dependencies))
}

/**
 * What the builders have in common. `computerOf` reads the computer together with the caller's
 * account id, so another account's computer ends in the same 404 as an unknown id. A handler that
 * uses `params.computer` by itself skips that check and must call `computerOf` first.
 */
function partsOf({ sessions, computers }: RouteDependencies) {
  const computerOf = ({ caller, params }: ComputerCall) => computers.registry.read(params.computer, caller.accountId)
  return { signedIn: { caller: sessions.required, traced: true }, computerOf }
}

function accountRoutes(dependencies: RouteDependencies): Route[] {
  const { computers, memberships, now } = dependencies
  const { registry, meter, tariff } = computers
  const { signedIn } = partsOf(dependencies)
  // Reads the computers and the meter anew at each call, so it can also answer a request that has
  // just changed something.
  const billingOf = ({ accountId }: Caller) => json(billingView(accountId, registry.list(accountId), meter))
  const usage = { ...signedIn, query: v.strictObject({ before: v.optional(hexId) }) }
  return [
    route(`GET ${base}/catalog`, signedIn, ({ caller }) =>
      json({
        enabled: computers.isEnabled(),
        service_active: memberships.findTier(caller.accountId) !== undefined,
        offers: offerViews(tariff.consent.tariff_version),
      }),
    ),
    route(`GET ${base}/computers`, signedIn, ({ caller }) =>
      json({ items: registry.list(caller.accountId).map(computer => computerView(computer, now())) }),
    ),
    route(`GET ${base}/billing/snapshot`, signedIn, ({ caller }) => billingOf(caller)),
    route(`GET ${base}/billing/usage`, usage, ({ caller, query }) => json(meter.usage(caller.accountId, query.before))),
    route(`POST ${base}/billing/preferences`, { ...signedIn, body: schemas.preferences }, ({ caller, body }) => {
      // Has to come before `billingOf`, so that the answer already shows the new preferences and
      // their revision.
      meter.setPreferences(caller.accountId, body)
      return billingOf(caller)
    }),
  ]
}

function operationRoutes(dependencies: RouteDependencies): Route[] {
  const { intake, ledger } = dependencies.computers
  const { signedIn, computerOf } = partsOf(dependencies)
  // The raised size limit goes to the posts that name a computer in their path. Creating a project
  // and the two lookups by id do without it.
  const ofComputer = { ...signedIn, params, limitBytes }
  const byId = { ...signedIn, params: v.object({ id: schemas.operationId }) }
  return [
    route(`POST ${base}/tasks`, { ...signedIn, body: schemas.newProject }, ({ caller, body }) =>
      json(receiptView(intake.newProject(caller.accountId, body))),
    ),
    route(`POST ${computerPath}/lifecycle`, { ...ofComputer, body: schemas.lifecycle }, call =>
      json(receiptView(intake.lifecycle(computerOf(call), call.body))),
    ),
    route(`POST ${computerPath}/shutdown`, { ...ofComputer, body: schemas.shutdown }, call =>
      json(receiptView(intake.shutdown(computerOf(call), call.body))),
    ),
    route(`POST ${computerPath}/task-submissions`, { ...ofComputer, body: schemas.submission }, call =>
      json(submissionView(intake.submission(computerOf(call), call.body))),
    ),
    route(`POST ${computerPath}/operations`, { ...ofComputer, body: schemas.operation }, call => {
      // Handed over as a function, so the plans are looked at only if the intake asks. The ids
      // come straight from the request, but `computerOf` runs before the intake does and has
      // refused a foreign computer by then.
      const hasActivePlan = () => dependencies.hasActivePlan(call.params.computer, call.body.project_id)
      return json(receiptView(intake.workspace(computerOf(call), call.body, hasActivePlan)))
    }),
    route(`GET ${base}/operations/:id`, byId, ({ caller, params }) => {
      const entry = ledger.find(caller.accountId, params.id)
      // The ledger finds submissions and other operations by the same kind of id. A submission is
      // refused here as if it didn't exist, because it has a route and a view of its own.
      if (!entry || entry.kind === 'submission') throw refusal('CLOUD_OPERATION_NOT_FOUND')
      return json(receiptView(entry))
    }),
    route(`GET ${base}/task-submissions/:id`, byId, ({ caller, params }) => {
      const entry = ledger.find(caller.accountId, params.id)
      // With no entry the kind is undefined, so this one test covers both an unknown id and an
      // operation that isn't a submission. `submissionView` relies on it, as it casts the entry
      // unchecked.
      if (entry?.kind !== 'submission') throw refusal('CLOUD_TASK_SUBMISSION_NOT_FOUND')
      return json(submissionView(entry))
    }),
  ]
}

function contentRoutes(dependencies: RouteDependencies): Route[] {
  const { computers, relay, now } = dependencies
  const { pages, attachments } = computers
  const { signedIn, computerOf } = partsOf(dependencies)
  const inside = { ...signedIn, params: v.object({ ...params.entries, id: schemas.encodedId }) }
  const page = { ...inside, query: v.strictObject({ cursor: v.optional(textUpTo(512)) }) }
  // Makes both upload routes, which differ in their last path segment and form schema. The body
  // may be larger than the largest attachment by `limitBytes`, which leaves room for the other
  // fields of the form; without it a file of the full size would not fit.
  const upload = (name: string, form: typeof schemas.taskInput | typeof schemas.attachment) =>
    route(
      `POST ${computerPath}/${name}`,
      { ...signedIn, params, form, limitBytes: attachmentLimitBytes + limitBytes },
      call => {
        const { project_id, upload_id, file } = call.body
        // Four fields are picked by name, so a field added to the stored attachment doesn't reach
        // clients by itself.
        const { id, name, size, mime } = attachments.upload(computerOf(call).id, project_id, upload_id, file)
        return json({ id, name, size, mime })
      },
    )
  // In the workspace route `computerOf` must stay ahead of `catalogueOf`, which takes the bare id
  // from the path: properties are evaluated in order, so a foreign computer is refused before the
  // relay is asked.
  return [
    route(`GET ${computerPath}/workspace`, { ...signedIn, params }, call =>
      json({ computer: computerView(computerOf(call), now()), ...catalogueOf(relay, call.params.computer) }),
    ),
    route(`GET ${computerPath}/sessions/%id`, page, async call =>
      json(await pages.read(computerOf(call), { session_id: call.params.id, ...call.query }, call.request.signal)),
    ),
    route(`POST ${computerPath}/sessions/%id/query`, { ...inside, body: schemas.sessionQuery }, async call =>
      json(await pages.read(computerOf(call), { session_id: call.params.id, query: call.body }, call.request.signal)),
    ),
    route(`POST ${computerPath}/projects/%id/files/query`, { ...inside, body: schemas.projectQuery }, async call => {
      // The project is the one in the path. The body can't name another, since `projectQuery` is
      // strict and has no such key.
      const query = { ...call.body, project_id: call.params.id }
      return json(await pages.read(computerOf(call), { query }, call.request.signal))
    }),
    upload('attachments', schemas.attachment),
    upload('task-inputs', schemas.taskInput),
    route(`GET ${computerPath}/attachments/:id/content`, inside, call =>
      attachments.content(computerOf(call).id, call.params.id),
    ),
  ]
}
