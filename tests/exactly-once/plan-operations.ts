/*
 * Builds the table rows for operations on plans. `change` turns a method and path, an effect and a
 * body into a row, and `ids` creates the plan, run or proposal that the path refers to. Running a
 * row first asks the service whether it knows the operation id, and sends the change only if it
 * doesn't. `Operation` is imported as a type only, so the import back to the main table leaves no
 * cycle at run time.
 */
import { aPlanConfig, type ConfigFields } from '../../common/plans/plans.fixture.ts'
import type { BackOffice } from '../../services/back-office.ts'
import type { EffectName } from '../../services/effects.ts'
import type { PlanConfig } from '../../services/plans/config/plan-config.ts'
import { PlayedHost } from '../../services/plans/hosts/played-host.fixture.ts'
import type { Operation } from './operations.ts'

const confirmed = { predicate: 'confirmed', source: null, session_id: null, path: null } as const

/** It waits to be confirmed, on a computer that is switched off, so its runs stay where they are. */
function anAgentPlan(office: BackOffice, accountId: number) {
  const host = new PlayedHost(() => office.relay, accountId)
  host.register({ enabled: false })
  const fields: ConfigFields = { type: 'agent', status: 'active', execution_target: host.place }
  const config = aPlanConfig({ ...fields, schedule: { trigger: 'event', condition: confirmed } }) as PlanConfig
  return office.planner.plans.create(accountId, config)
}

/**
 * Each entry creates what a row needs anew and returns its id; the keys are the subjects that
 * `change` accepts.
 */
const ids = {
  plan: (office: BackOffice, accountId: number) => anAgentPlan(office, accountId).id,
  run: (office: BackOffice, accountId: number) =>
    office.planner.runs.open(anAgentPlan(office, accountId), Date.now()).id,
  // Opens a run and then moves it to `waiting_result` directly in the store, since no computer is
  // there to carry it out.
  endedRun({ planner, ...office }: BackOffice, accountId: number) {
    const run = planner.runs.open(anAgentPlan({ planner, ...office }, accountId), Date.now())
    return planner.runStore.change(run, { state: 'waiting_result' }).id
  },
  proposal: ({ planner }: BackOffice, accountId: number) =>
    planner.proposals.propose(accountId, aPlanConfig() as PlanConfig).id,
}

/** As the plans page does it: an operation whose receipt the service has is not sent again. */
function change(address: string, effect: EffectName, body: object, subject?: keyof typeof ids): Operation {
  // `PATCH /plans/:id` gives the method `PATCH` and the path `/plans/:id`. The request to look for
  // then becomes `^PATCH /api/plans/v1/plans/\w+$`, while `perform` puts the prepared id in the
  // place of `:id`.
  const [method, path = ''] = address.split(' ') as ['POST' | 'PATCH', string]
  return {
    request: new RegExp(`^${method} /api/plans/v1${path.replace(':id', '\\w+')}$`),
    lookup: /^GET \/api\/plans\/v1\/operations/,
    effect,
    // Without a subject the path has no `:id`, so the empty id is never put anywhere.
    prepare: (office, accountId) => ({ id: subject ? ids[subject](office, accountId) : '' }),
    async perform({ businessRequests, id, prepared }) {
      // A killed run may have got its change through, and a repeat has the same `id`, so it finds
      // the receipt here. Any answer but 200 leads on to sending the change.
      const known = await businessRequests.businessRequest({ method: 'GET', path: `/plans/v1/operations/${id}` })
      if (known.status === 200) return
      const request = { method, path: `/plans/v1${path.replace(':id', String(prepared?.id))}` }
      const { status } = await businessRequests.businessRequest({ ...request, body: { operation_id: id, ...body } })
      if (status !== 200) throw new Error(`The service answered ${status}`)
    },
  }
}

/**
 * For changes to something that `prepare` has just created; a new plan expects revision 0 instead.
 */
const seen = { expected_revision: 1 }
const result = { expected_revision: 0, status: 'success', summary: '正常', detail: '', artifacts: [] }

/**
 * Two rows post to the same address with different actions and so count different effects.
 * Confirming works on the prepared plan because that plan waits for a condition to be confirmed. A
 * confirmed proposal counts as `plan.created`, like a new plan.
 */
export const planOperations: Record<string, Operation> = {
  'a new plan': change('POST /plans', 'plan.created', { expected_revision: 0, config: aPlanConfig() }),
  'the edit of a plan': change('PATCH /plans/:id', 'plan.changed', { ...seen, config: aPlanConfig() }, 'plan'),
  'an action on a plan': change('POST /plans/:id/actions', 'plan.changed', { ...seen, action: 'pause' }, 'plan'),
  'the confirmation of a condition': change(
    'POST /plans/:id/actions',
    'plan-condition.confirmed',
    { ...seen, action: 'confirm' },
    'plan',
  ),
  'a run at once': change('POST /plans/:id/runs', 'plan-run.requested', seen, 'plan'),
  'the cancellation of a run': change('POST /runs/:id/cancel', 'plan-run.cancelled', {}, 'run'),
  'the correction of a result': change('POST /runs/:id/results', 'plan-result.corrected', result, 'endedRun'),
  'the decision on a proposal': change(
    'POST /proposals/:id/decision',
    'plan.created',
    { decision: 'confirm' },
    'proposal',
  ),
}
