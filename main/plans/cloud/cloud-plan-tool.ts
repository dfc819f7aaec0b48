/*
 * Carries out the agent's plan tools against the cloud plan service. The adapter checks the call
 * and its owner, then hands reports of results to the local adapter and the rest to the cloud
 * tool. That one validates the arguments and asks whether plans are enabled before it lists, reads
 * or proposes. Waits on the service go through `after`, which checks the call again before the
 * result is used.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type CloudPlanView,
  cloudPlanProposalSchema,
  cloudPlanSchema,
  type PlanTarget,
  type ProposalAnswer,
  planPageSchema,
  toPlanView,
} from '../../../common/plans/index.ts'
import type { PlanIdentity } from '../../../common/remote/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { ToolAdapter, ToolCallContext } from '../../agent/index.ts'
import { type CreateArguments, type ListArguments, validatePlanToolArguments } from '../tools/plan-tool-arguments.ts'
import type { CloudPlansService } from './cloud-plans-service.ts'
import { proposedConfig } from './proposed-config.ts'

interface CloudPlanToolDependencies {
  service: CloudPlansService
  /** Nothing while this computer isn't open to its account's other devices. */
  planIdentity(): Promise<PlanIdentity | null | undefined>
}

/**
 * The limit for each execution target, not for the whole answer.
 */
const mostSessions = 50

/**
 * The answer to a new proposal is wrapped in `result`; a proposal read by its id isn't.
 */
const proposed = v.object({ result: cloudPlanProposalSchema })

/** The agent's plan tools outside the enterprise edition. Results of runs that began here stay with `local`. */
export function cloudPlanAdapter(
  dependencies: CloudPlanToolDependencies & { local: ToolAdapter; accountKey(): string },
): ToolAdapter {
  const cloud = cloudPlanTool(dependencies)
  return {
    async execute(tool, args, context) {
      context.check()
      // Another account may have signed in since the call got its owner, and the service would
      // then act on that account's plans.
      if (dependencies.accountKey() !== context.owner) throw new Error('SESSION_CHANGED')
      return (tool === 'vrd_local_plan_record_result' ? dependencies.local : cloud).execute(tool, args, context)
    },
  }
}

function cloudPlanTool(dependencies: CloudPlanToolDependencies): ToolAdapter {
  const { service } = dependencies
  return {
    async execute(name, unchecked, context) {
      const { tool, args } = validatePlanToolArguments(name, unchecked)
      // `cloudPlanAdapter` sends this tool elsewhere. Refusing it here leaves creation as the only
      // case for the last line.
      if (tool === 'vrd_local_plan_record_result') {
        throw new DesktopError('PLAN_RESULT_SCOPE', '只能回填当前计划执行的最终结果。')
      }
      // Asked at each call, so plans that are switched off stop the next call.
      const { enabled } = await after(context, service.capabilities())
      if (!enabled) throw new DesktopError('PLANS_DISABLED', '云端计划尚未开放。')
      if (tool === 'vrd_local_plan_list') return after(context, listPlans(service, args))
      if (tool === 'vrd_local_plan_get') return toPlanView(await after(context, service.plan(args.plan_id)))
      return showProposal(dependencies, args, context)
    },
  }
}

async function listPlans(service: CloudPlansService, { limit, cursor, query, status, type }: ListArguments) {
  const filters = { limit, before: cursor, query: query && cutText(query, 200), status }
  // Empty filters are left out: a limit of 20 alone gives `limit=20`. Encoding keeps an `&` in the
  // query from starting another parameter.
  const pairs = Object.entries(filters).flatMap(([name, value]) =>
    value ? `${name}=${encodeURIComponent(value)}` : [],
  )
  const [page, targets] = await Promise.all([
    service.request(planPageSchema(cloudPlanSchema), `/plans?${pairs.join('&')}`),
    service.targets(),
  ])
  // `type` is applied after the service has paged, so a page may hold fewer items than `limit`, or
  // none, and still have a `next_cursor`. The plan views are made from the complete targets; only
  // the returned targets are shortened.
  return {
    items: page.items.filter(plan => !type || plan.config.type === type).map(plan => toPlanView(plan, targets)),
    next_cursor: page.next_cursor,
    execution_targets: targets.map(withRecentSessions),
  }
}

/** A daily plan adds a session a day. All of them would soon be more than a tool may return, whatever the query. */
function withRecentSessions(target: PlanTarget): PlanTarget {
  // Takes the first fifty in the order received. The copy leaves the original target whole.
  return { ...target, sessions: target.sessions.slice(0, mostSessions) }
}

/** Only the user decides a proposal, so the argument `confirm` counts for nothing. */
async function showProposal(
  dependencies: CloudPlanToolDependencies,
  args: CreateArguments,
  context: ToolCallContext,
): Promise<ProposalAnswer<CloudPlanView>> {
  const { service } = dependencies
  // With a `proposal_id`, the existing proposal is only read and the other arguments have no
  // effect.
  const reading = args.proposal_id ? service.proposal(args.proposal_id) : propose(dependencies, args, context)
  const proposal = await after(context, reading)
  const targets = await after(context, service.targets())
  // `expires_at` counts seconds and `Date` takes milliseconds: 90 becomes 90,000.
  return {
    proposalId: proposal.id,
    plan: toPlanView(proposal, targets),
    requiresConfirmation: true,
    expiresAt: new Date(proposal.expires_at * 1000).toISOString(),
  }
}

async function propose(dependencies: CloudPlanToolDependencies, args: CreateArguments, context: ToolCallContext) {
  // Without an identity there is no own node id, and the arguments must then name a target
  // themselves.
  const identity = await after(context, dependencies.planIdentity())
  const config = proposedConfig(args, identity?.node_id)
  // The runtime repeats a call under the same ids.
  const operation_id = `tool_${sha256Hex(JSON.stringify([context.threadId, context.turnId, context.callId]))}`
  return (await dependencies.service.request(proposed, '/proposals', { operation_id, config })).result
}

/**
 * A failed check discards the result but doesn't undo the work: a proposal that was already posted
 * stays with the service.
 */
async function after<T>(context: ToolCallContext, work: Promise<T>): Promise<T> {
  const result = await work
  context.check()
  return result
}
