/*
 * Builds the routes of the plans API and connects them to the planner. Two makers carry the common
 * checks: reads need plans to be switched on, and writes also need them to be writable, after
 * which the result is wrapped in a receipt for the operation. Handlers pass the caller's account
 * along with the id from the path, so ownership is settled where the record is read, and views
 * shape most replies. Capabilities and receipts are built without the makers and so can be read
 * even while plans are switched off.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { Call, Caller, Expectation } from '../http/call.ts'
import type { Operations } from '../http/operations.ts'
import { json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { hexId } from '../http/schemas.ts'
import type { Switches } from '../switches.ts'
import { targetView } from './hosts/targets.ts'
import type { Planner } from './planner.ts'
import type { Plan } from './records/plan-store.ts'
import { refusal } from './refusals.ts'
import * as schemas from './schemas.ts'
import { occurrenceView, planView, runView } from './views.ts'

interface PlanRouteDependencies {
  sessions: Sessions
  switches: Switches
  planner: Planner
  operations: Operations
}

/**
 * The id is a string for every route built by the makers, since params puts an empty text where
 * the path has none.
 */
type OfOne<Query, Body> = Call<Caller, { id: string }, Query, Body>

const base = '/api/plans/v1'
const contract = 'virelo.plans/v1'
// A route that has no id in its path gets an empty one.
const params = v.object({ id: v.optional(v.union([hexId, v.literal('')]), '') })
/**
 * The occurrences route has no cursor, so this is also the most that can be seen of one plan
 * through it.
 */
const listedOccurrences = 100

export function planRoutes(dependencies: PlanRouteDependencies): Route[] {
  const makers = routeMakers(dependencies)
  return [
    ...serviceRoutes(dependencies, makers),
    ...ownPlanRoutes(dependencies.planner, makers),
    ...runRoutes(dependencies.planner, makers),
    ...proposalRoutes(dependencies.planner, makers),
    ...migrationRoutes(dependencies, makers),
  ]
}

type RouteMakers = ReturnType<typeof routeMakers>

/**
 * The makers are built once and shared by all groups of routes, so a check added here reaches
 * every route that is made with read or write.
 */
function routeMakers({ sessions, switches }: PlanRouteDependencies) {
  const signedIn = { caller: sessions.required, traced: true, params, limitBytes: 8 * mib }
  // The switch is looked up during each call, so setting it takes effect without building the
  // routes again.
  const requireEnabled = () => {
    if (switches.isSet('plans-off')) throw refusal('PLANS_DISABLED')
  }
  return {
    signedIn,
    // The answer is a plain object that becomes JSON here; a handler refuses by throwing and never
    // builds an error reply itself.
    read: <Query>(
      path: string,
      answer: (call: OfOne<Query, unknown>) => object,
      query?: v.GenericSchema<unknown, Query>,
    ) =>
      route(`GET ${base}/${path}`, { ...signedIn, query }, call => {
        requireEnabled()
        return json(answer(call))
      }),

    /** `apply` returns the changed record, which goes into the operation's receipt. */
    write: <Body extends { operation_id: string }>(
      [method, path]: ['POST' | 'PATCH', string],
      expected: Pick<Expectation<Caller, unknown, unknown, Body>, 'body' | 'headers' | 'traced'>,
      apply: (call: OfOne<unknown, Body>) => object,
    ) =>
      writingRoute(
        `${method} ${base}/${path}`,
        { ...signedIn, ...expected },
        call => {
          // Both switches are checked before apply is called, so a refused write has changed
          // nothing. With both set, the caller is told that plans are disabled, not that they are
          // read-only.
          requireEnabled()
          if (switches.isSet('plans-read-only')) throw refusal('PLANS_READ_ONLY')
          // The change happens while the receipt is being put together, so a refusal thrown by
          // apply leaves no receipt with the status "applied".
          return json({ contract, operation_id: call.body.operation_id, status: 'applied', result: apply(call) })
        },
        { conflictCode: 'PLAN_IDEMPOTENCY_CONFLICT' },
      ),
  }
}

function serviceRoutes({ planner, switches, operations }: PlanRouteDependencies, { signedIn, read }: RouteMakers) {
  const { targets, revisions } = planner
  const lookAtTargets = (accountId: number) => {
    const items = targets.list(accountId).map(targetView)
    // The views are noted and not the targets themselves, so that a change which the page never
    // gets to see does not raise the revision.
    revisions.noteTargets(accountId, items)
    return items
  }
  // Operation ids are chosen by the client and follow their own pattern, so the hex id that other
  // paths expect is replaced here.
  const ofOperation = { ...signedIn, params: v.object({ id: schemas.operationId }) }
  return [
    route(`GET ${base}/capabilities`, signedIn, () => {
      // Every other ability depends on this one. With only plans-read-only set, enabled and
      // dispatch_enabled stay true and writable is false; with plans-off, all of them are false.
      const enabled = !switches.isSet('plans-off')
      return json({
        contract,
        enabled,
        writable: enabled && !switches.isSet('plans-read-only'),
        dispatch_enabled: enabled && !switches.isSet('plan-dispatch-off'),
        migration_enabled: enabled && !switches.isSet('plan-migration-off'),
        automatic_migration_v1: true,
      })
    }),

    read('targets', ({ caller }) => ({ items: lookAtTargets(caller.accountId) })),

    read(
      'changes',
      ({ caller, query }) => {
        // This must come before the revision is read, because noting the targets may raise it. The
        // other way round, a changed computer would be reported one request late.
        lookAtTargets(caller.accountId)
        const revision = revisions.of(caller.accountId)
        // Any difference counts, so a cursor that is ahead also gets the current revision. At most
        // one item is returned: it says that something changed, not what.
        return { items: revision === query.cursor ? [] : [{ revision }] }
      },
      schemas.changesSince,
    ),

    route(`GET ${base}/operations/:id`, ofOperation, ({ caller, params }) => {
      // The stored reply is returned as it is, without a new receipt around it, so the client gets
      // the same text as the first time. The lookup is by account, so a foreign id counts as not
      // found.
      const receipt = operations.findReply(caller.accountId, params.id)
      if (!receipt) throw refusal('PLAN_OPERATION_NOT_FOUND')
      return receipt
    }),
  ]
}

function ownPlanRoutes(planner: Planner, { read, write }: RouteMakers) {
  const { plans, planStore, runStore, occurrenceStore, revisions, triggers } = planner
  // The latest run is looked up for each plan shown, so a page of 100 plans means 100 lookups.
  const show = (plan: Plan) => planView(plan, runStore.findLatest(plan.id))
  return [
    read(
      'plans',
      ({ caller, query }) => {
        const { items, next_cursor } = planStore.page(caller.accountId, query)
        // The revision travels with the list, so a client can use it as the cursor for asking
        // about changes.
        return { contract, revision: revisions.of(caller.accountId), items: items.map(show), next_cursor }
      },
      schemas.planQuery,
    ),

    read('plans/:id', ({ caller, params }) => show(planStore.readOwn(caller.accountId, params.id))),

    read('plans/:id/occurrences', ({ caller, params }) => {
      // The occurrence store is asked by plan id alone, so reading the plan through the account
      // first is what keeps foreign plans out.
      const { id } = planStore.readOwn(caller.accountId, params.id)
      return { items: occurrenceStore.list(id, listedOccurrences).map(occurrenceView) }
    }),

    write(['POST', 'plans'], { body: schemas.newPlan }, ({ caller, body }) =>
      show(plans.create(caller.accountId, body.config)),
    ),

    write(['PATCH', 'plans/:id'], { body: schemas.editedPlan }, ({ caller, params, body }) =>
      show(plans.edit(plans.readAt(caller.accountId, params.id, body.expected_revision), body.config)),
    ),

    write(['POST', 'plans/:id/actions'], { body: schemas.action }, ({ caller, params, body }) => {
      // The plan is read at the revision that the client saw, so an action based on an outdated
      // page is refused before anything happens.
      const plan = plans.readAt(caller.accountId, params.id, body.expected_revision)
      if (body.action === 'delete') return show(plans.delete(plan))
      // Deleting and confirming have their own paths; the other five actions are changes of status
      // and go through act.
      if (body.action !== 'confirm') return show(plans.act(plan, body.action))
      triggers.confirm(plan)
      return show(plan)
    }),
  ]
}

function runRoutes({ plans, runs, planStore, runStore }: Planner, { read, write }: RouteMakers) {
  return [
    read(
      'plans/:id/runs',
      ({ caller, params, query }) => {
        // Runs outlive their plan, so a deleted plan is accepted here, unlike in the other reads
        // of a plan.
        const { id } = planStore.readOwn(caller.accountId, params.id, { evenDeleted: true })
        const { items, next_cursor } = runStore.page(id, query.before)
        return { items: items.map(runView), next_cursor }
      },
      schemas.olderThan,
    ),

    read('runs/:id', ({ caller, params }) => runView(runStore.readOwn(caller.accountId, params.id))),

    write(['POST', 'plans/:id/runs'], { body: schemas.newRun }, ({ caller, params, body }) =>
      runView(runs.openNow(plans.readAt(caller.accountId, params.id, body.expected_revision))),
    ),

    write(['POST', 'runs/:id/cancel'], { body: schemas.bareOperation }, ({ caller, params }) =>
      runView(runs.cancel(runStore.readOwn(caller.accountId, params.id))),
    ),

    write(['POST', 'runs/:id/results'], { body: schemas.correctedResult }, ({ caller, params, body }) => {
      // The operation id and the revision belong to the request, so they are split off and only
      // status, summary, detail and artifacts are kept as the result.
      const { operation_id, expected_revision, ...result } = body
      const run = runs.correct(runStore.readOwn(caller.accountId, params.id), expected_revision, result)
      // This needs the run that correct returned, with its new state, and it is not reached when
      // the correction is refused.
      plans.noteOutcome(run)
      return runView(run)
    }),
  ]
}

/**
 * Proposals are returned as the planner gives them, without a view in between, so a field added to
 * what it returns shows up in the reply.
 */
function proposalRoutes({ proposals }: Planner, { read, write }: RouteMakers) {
  return [
    read('proposals', ({ caller }) => ({ items: proposals.listPending(caller.accountId) })),

    read('proposals/:id', ({ caller, params }) => proposals.read(caller.accountId, params.id)),

    write(['POST', 'proposals'], { body: schemas.proposal }, ({ caller, body }) =>
      proposals.propose(caller.accountId, body.config),
    ),

    write(['POST', 'proposals/:id/decision'], { body: schemas.decision }, ({ caller, params, body }) =>
      proposals.decide(caller.accountId, params.id, body.decision),
    ),
  ]
}

function migrationRoutes({ planner, switches }: PlanRouteDependencies, { read, write }: RouteMakers) {
  const { migrations, planStore } = planner
  // Only the two writes call this. Earlier migrations, their sources and old results can still be
  // read while migration is switched off.
  const requireOpen = () => {
    if (switches.isSet('plan-migration-off')) throw refusal('PLAN_MIGRATION_DISABLED')
  }
  // These settings are spread after the common ones, so tracing is off for both migration writes,
  // whose headers carry a proof or a token.
  const anImport = { body: schemas.planImport, headers: schemas.proofHeader, traced: false }
  const aStage = { body: schemas.acknowledgement, headers: schemas.credentialHeader, traced: false }
  return [
    read('migrations', ({ caller }) => ({ items: migrations.list(caller.accountId) })),

    read('migrations/:id/source', ({ caller, params }) => migrations.sourceOf(caller.accountId, params.id)),

    read(
      'plans/:id/legacy-results',
      ({ caller, params, query }) => migrations.resultsOf(planStore.readOwn(caller.accountId, params.id), query.before),
      schemas.olderThan,
    ),

    write(['POST', 'migrations'], anImport, ({ caller, request, body }) => {
      requireOpen()
      // The header schema has already required the proof, so the conversion only narrows the type.
      return migrations.import(caller.accountId, String(request.headers['x-vrd-migration-proof']), body)
    }),

    write(['POST', 'migrations/:id/ack'], aStage, ({ caller, params, request: { headers }, body }) => {
      requireOpen()
      const proof = headers['x-vrd-migration-proof']
      // The schema demands at least one of the two headers, so without a proof there is a host
      // token. If both are sent, the proof is used.
      const credential = proof ? { proof: String(proof) } : { hostToken: String(headers['x-vrd-host-token']) }
      return migrations.acknowledge(caller.accountId, params.id, credential, body)
    }),
  ]
}
