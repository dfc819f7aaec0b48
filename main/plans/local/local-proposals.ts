/*
 * Keeps the agent's proposed plans until the user decides on them. Proposing puts a finished plan
 * into an in-memory map; confirming and cancelling both pass through one method that writes the
 * decision, and for a confirmation the plan too, in a single workspace update before the map entry
 * is dropped. The stored decision outlasts that entry, so a repeated answer gets the same outcome
 * and the opposite one is refused. Status looks at the stored decision first, then at the stored
 * plans, and at the map last.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import {
  hasMissedItsTime,
  type LocalPlan,
  type LocalPlanWorkspace,
  type PlanSummary,
  type ProposalAnswer,
  type ProposalDecision,
  type ProposalStatus,
  summarizePlan,
} from '../../../common/plans/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import type { CreateArguments } from '../tools/plan-tool-arguments.ts'
import { makePlan } from './make-plan.ts'
import { findPlan, type PlanWorkspace } from './plan-workspace.ts'

/**
 * The plan already carries its final id here. Confirming inserts this very plan, which lets a
 * stored decision refer to it by id.
 */
interface PlanProposal {
  owner: string
  expiresAt: number
  plan: LocalPlan
}

/**
 * Ten minutes, in the milliseconds of the clock. A proposal made at 1_000_000 is still live at
 * 1_600_000 and expired at 1_600_001.
 */
const proposalLifetimeMs = 600_000

/** What the agent proposes lives only in memory. The user's decision is stored, and is final. */
export class LocalProposals {
  private readonly proposals = new Map<string, PlanProposal>()

  constructor(
    private readonly workspace: PlanWorkspace,
    private readonly clock: Clock,
  ) {}

  createOrPropose(args: CreateArguments, owner: string): ProposalAnswer<PlanSummary> {
    // Throws before the map is touched if nobody is signed in or the account is a different one.
    this.workspace.currentOwner(owner)
    const proposalId = args.proposal_id ?? `proposal-${newId()}`
    // With a proposal_id nothing new is built: the other arguments are ignored, and the kept
    // proposal is returned with its first expiry time, not a renewed one.
    if (!args.proposal_id) {
      const now = this.clock.now()
      const plan = makePlan(`plan-${newId()}`, args)
      if (hasMissedItsTime(plan, now)) throw invalidInput('计划的执行时间已经过去，请改到以后。')
      // Those that nobody has decided on would else stay until the application ends.
      for (const [id, { expiresAt }] of this.proposals) {
        // The exact opposite of the test in `findLive`, so an entry that can still be answered
        // isn't swept. A Map allows its current entry to be deleted during iteration.
        if (expiresAt < now) this.proposals.delete(id)
      }
      this.proposals.set(proposalId, { owner, plan, expiresAt: now + proposalLifetimeMs })
    }
    // A given id passes the same check as a new one, so an expired proposal or one of another
    // owner ends in PLAN_PROPOSAL_EXPIRED.
    const { plan, expiresAt } = this.readLive(proposalId, owner)
    return {
      proposalId,
      plan: summarizePlan(plan),
      requiresConfirmation: true,
      expiresAt: new Date(expiresAt).toISOString(),
    }
  }

  async status(proposalId: unknown, id: unknown, owner: string): Promise<ProposalStatus> {
    const key = checkedId(proposalId)
    const planId = checkedId(id)
    const workspace = await this.workspace.read(owner)
    const decision = findDecision(workspace, key, owner)
    const exists = findPlan(workspace, planId) !== undefined
    // A decision counts only for the plan that it was made about. `deleted` marks a plan that was
    // confirmed and is no longer in the workspace.
    if (decision?.planId === planId) {
      return { state: decision.state, planId, ...(decision.state === 'confirmed' && !exists && { deleted: true }) }
    }
    // A stored plan is proof enough, even where no decision for this proposal is found.
    if (exists) return { state: 'confirmed', planId }
    return { state: this.findLive(key, owner)?.plan.id === planId ? 'pending' : 'expired', planId }
  }

  confirm(proposalId: unknown, owner: string): Promise<PlanSummary> {
    // Runs for a fresh confirmation as well as a repeated one. A fresh one has just inserted its
    // plan, so a plan that isn't found here was confirmed earlier and removed since.
    return this.decide(proposalId, owner, 'confirmed', ({ state, planId }, workspace) => {
      if (state === 'cancelled') throw new DesktopError('PLAN_PROPOSAL_CANCELLED', '计划提案已取消。')
      const plan = findPlan(workspace, planId)
      if (!plan) throw new DesktopError('PLAN_ALREADY_CREATED', '该提案已创建过计划，计划后来已被删除。')
      return summarizePlan(plan)
    })
  }

  cancel(proposalId: unknown, owner: string): Promise<{ proposalId: string; cancelled: true }> {
    return this.decide(proposalId, owner, 'cancelled', decision => {
      if (decision.state === 'confirmed') throw new DesktopError('PLAN_ALREADY_CREATED', '计划已经创建。')
      return { proposalId: decision.proposalId, cancelled: true }
    })
  }

  /** `answer` is given the decision that stands: this one, or an earlier one. */
  private async decide<Answer>(
    id: unknown,
    owner: string,
    state: ProposalDecision['state'],
    answer: (decision: ProposalDecision, workspace: LocalPlanWorkspace) => Answer,
  ): Promise<Answer> {
    const proposalId = checkedId(id)
    const result = await this.workspace.decide(owner, workspace => {
      if (workspace.cloudAuthority)
        throw new DesktopError('PLAN_CLOUD_OWNED', '旧计划已进入云端迁移，请从云端重新创建提案。')
      // Must come before `readLive`: after the first answer the proposal is gone from memory, and
      // a repeat would otherwise be reported as expired. This path leaves the workspace as it was,
      // so nothing is written.
      const earlier = findDecision(workspace, proposalId, owner)
      if (earlier) return answer(earlier, workspace)
      const { plan } = this.readLive(proposalId, owner)
      // New plans go to the front, which is also the order in which they are listed. A plan with
      // this id that is already stored isn't inserted twice.
      if (state === 'confirmed' && !findPlan(workspace, plan.id)) workspace.plans.unshift(plan)
      const decision = {
        proposalId,
        planId: plan.id,
        owner,
        state,
        decidedAt: new Date(this.clock.now()).toISOString(),
      }
      workspace.proposalDecisions = { ...workspace.proposalDecisions, [proposalId]: decision }
      return answer(decision, workspace)
    })
    // Reached only after the update has succeeded. If it fails, the proposal stays in memory and
    // can be answered again while it is live.
    this.proposals.delete(proposalId)
    return result
  }

  private findLive(id: string, owner: string): PlanProposal | undefined {
    const proposal = this.proposals.get(id)
    // Another owner's proposal looks just like a missing one, so the caller can't learn that it
    // exists.
    return proposal?.owner === owner && proposal.expiresAt >= this.clock.now() ? proposal : undefined
  }

  private readLive(id: string, owner: string): PlanProposal {
    const proposal = this.findLive(id, owner)
    if (!proposal) throw new DesktopError('PLAN_PROPOSAL_EXPIRED', '计划提案已过期，请重新创建。')
    return proposal
  }
}

function checkedId(id: unknown): string {
  if (!isTextBetween(id, 1, 180)) throw invalidInput('计划提案标识无效。')
  return id
}

function findDecision({ proposalDecisions }: LocalPlanWorkspace, id: string, owner: string) {
  const decision = proposalDecisions?.[id]
  return decision?.owner === owner ? decision : undefined
}
