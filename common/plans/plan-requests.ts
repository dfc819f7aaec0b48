import type { CloudPlanView } from './cloud-plan-view.ts'
import type { LocalPlanWorkspace } from './local-plan.ts'
import type { PlanResultSummary, PlanSummary } from './plan-summary.ts'

export interface LocalPlanFilter {
  type?: string
  status?: string
  query?: string
  cursor?: string
  limit?: number
}

export interface LocalPlanPage {
  items: PlanSummary[]
  next_cursor?: string
  storage_revision: number
}

export interface ProposalStatus {
  /** `pending`, `confirmed`, `cancelled` or `expired`. The cloud may know others. */
  state: string
  planId: string
  /** The confirmed local plan is gone. */
  deleted?: true
}

/** What the agent's create tool returns, and the proposal card shows. */
export interface ProposalAnswer<Plan = PlanSummary | CloudPlanView> {
  proposalId: string
  plan: Plan
  requiresConfirmation: true
  expiresAt: string
}

/** `revision` is that of the account that the user was working in. */
export type LocalPlanRequest = { revision?: number } & (
  | { kind: 'read-draft' }
  | { kind: 'write-draft'; value: unknown }
  | ({ kind: 'list' } & LocalPlanFilter)
  | { kind: 'get'; planId: string }
  | { kind: 'proposal-status'; proposalId: string; planId: string }
  | { kind: 'confirm-proposal'; proposalId: string }
  | { kind: 'cancel-proposal'; proposalId: string }
  | { kind: 'record-user-result'; planId: string; summary: string; detail?: string }
)

/** The new plan, or the proposal's state when none was made. */
export type CloudDecisionOutcome = CloudPlanView | ProposalStatus

export interface LocalPlanResults {
  'read-draft': LocalPlanWorkspace | null
  'write-draft': LocalPlanWorkspace
  list: LocalPlanPage
  get: PlanSummary
  'proposal-status': ProposalStatus
  'confirm-proposal': PlanSummary | CloudDecisionOutcome
  'cancel-proposal': { proposalId: string; cancelled: true } | CloudDecisionOutcome
  'record-user-result': PlanResultSummary
}

export interface PlanMigrationRequest {
  kind: 'status' | 'migrate' | 'finish'
  revision: number
}

export interface PlanMigrationStatus {
  remaining: number
  reviewReady: false
  message: string
}
