/*
 * Calls the plan service for the signed-in account and returns only answers that fit a schema. The
 * methods supply a path and, for a decision, a body; `request` sends them, turns refusals into a
 * `DesktopError` and validates the rest. Proposal states and decisions are then reshaped for the
 * app.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type CloudDecisionOutcome,
  cloudPlanProposalSchema,
  cloudPlanSchema,
  type ProposalStatus,
  planCapabilitiesSchema,
  planPageSchema,
  planTargetSchema,
  toPlanView,
} from '../../../common/plans/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { type AccountServices, parseJsonBytes } from '../../account/index.ts'

/**
 * `plan_id` may be null or absent, which `decision` takes to mean that no plan was made.
 */
const decided = v.object({ result: v.object({ state: v.string(), plan_id: v.nullish(v.string()) }) })

/** The routes under `/plans/v1` that the main process calls in the name of the account. */
export class CloudPlansService {
  constructor(private readonly services: Pick<AccountServices, 'account' | 'businessRequests'>) {}

  readonly capabilities = () => this.request(planCapabilitiesSchema, '/capabilities')
  readonly targets = async () => (await this.request(planPageSchema(planTargetSchema), '/targets')).items
  readonly plan = (id: string) => this.request(cloudPlanSchema, `/plans/${id}`)
  readonly proposal = (id: string) => this.request(cloudPlanProposalSchema, `/proposals/${id}`)

  async proposalStatus(id: string): Promise<ProposalStatus> {
    const proposal = await this.proposal(id)
    return { state: proposal.state ?? '', planId: proposal.plan_id ?? proposal.id }
  }

  /** A repeated decision is the same operation. */
  async decision(id: string, decision: 'confirm' | 'cancel'): Promise<CloudDecisionOutcome> {
    // The id depends on the proposal and the decision alone. Confirming `p1` twice sends
    // `decision_p1_confirm` both times, while cancelling it is another operation.
    const body = { operation_id: `decision_${id}_${decision}`, decision }
    const { state, plan_id } = (await this.request(decided, `/proposals/${id}/decision`, body)).result
    // The plan takes a second request. If that one fails, the call rejects although the decision
    // was already answered.
    return plan_id ? toPlanView(await this.plan(plan_id)) : { state, planId: id }
  }

  /** A POST when it has a body. */
  async request<Answer>(schema: v.GenericSchema<unknown, Answer>, path: string, body?: object): Promise<Answer> {
    const { account, businessRequests } = this.services
    const { status, bytes } = await businessRequests.businessRequest({
      path: `/plans/v1${path}`,
      method: body ? 'POST' : 'GET',
      body,
      revision: account.state().revision,
    })
    const answer = parseJsonBytes(bytes)
    // Only a parsed body can be a refusal. `undefined` goes on to the schema whatever the status,
    // and `decided`, for one, rejects it.
    if (answer !== undefined && status >= 400) throw refusalOf(answer, status)
    return readAnswer(schema, answer)
  }
}

/**
 * Returns the schema's output, so its defaults and conversions apply.
 */
export function readAnswer<Answer>(schema: v.GenericSchema<unknown, Answer>, answer: unknown): Answer {
  const parsed = v.safeParse(schema, answer)
  if (!parsed.success) throw new Error('PLANS_CONTRACT')
  return parsed.output
}

/**
 * Code and message fall back separately: a `detail` with only a code keeps it and gets the general
 * message.
 */
function refusalOf(answer: unknown, status: number): DesktopError {
  const { code, message } = fieldsOf(fieldsOf(answer).detail)
  return new DesktopError(
    matches(code, /./) ? code : 'PLANS_UNAVAILABLE',
    matches(message, /./) ? message : '计划服务暂不可用，请刷新后重试。',
    { status },
  )
}
