/*
 * Serves plan requests from one PlanWorkspace, which the proposals and the executions share, so
 * all three see the same storage revision. A tool call is validated first and then routed: listing
 * and getting read the stored plans, creating goes to the proposals, and what remains records the
 * result of a run. Callers pass the owner with each request, and the workspace compares it with
 * the signed-in account before and after it touches the store.
 */
import { invalidInput } from '../../../common/errors/index.ts'
import {
  type LocalPlanPage,
  type LocalPlanWorkspace,
  normalizePlansWorkspace,
  type PlanSummary,
  summarizePlan,
} from '../../../common/plans/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { isTextBetween, matches } from '../../../lib/pure/records.ts'
import type { ToolAdapter, ToolCallContext } from '../../agent/index.ts'
import { validatePlanToolArguments } from '../tools/plan-tool-arguments.ts'
import { LocalProposals } from './local-proposals.ts'
import { PlanExecutions } from './plan-executions.ts'
import { findPlan, PlanWorkspace, planNotFound, type WorkspaceDependencies, workspaceKey } from './plan-workspace.ts'

/**
 * The values are unknown because `list` copes with odd ones itself. A type or status that no plan
 * has gives an empty page, not an error.
 */
type Filter = Partial<Record<'type' | 'status' | 'query' | 'cursor' | 'limit', unknown>>

/** The plans that are kept on this computer, for the agent's tools, the window and the scheduler. */
export class LocalPlanService implements ToolAdapter {
  readonly proposals: LocalProposals
  readonly executions: PlanExecutions
  private readonly workspace: PlanWorkspace

  constructor(dependencies: WorkspaceDependencies & { clock: Clock }) {
    this.workspace = new PlanWorkspace(dependencies)
    this.proposals = new LocalProposals(this.workspace, dependencies.clock)
    this.executions = new PlanExecutions(this.workspace, dependencies.clock)
  }

  async execute(name: string, unchecked: unknown, context: ToolCallContext): Promise<unknown> {
    const { tool, args } = validatePlanToolArguments(name, unchecked)
    if (tool === 'vrd_local_plan_list') return this.list(args, context.owner)
    if (tool === 'vrd_local_plan_get') return this.get(args.plan_id, context.owner)
    if (tool === 'vrd_local_plan_create') return this.proposals.createOrPropose(args, context.owner)
    // Reached by any validated tool that the three tests above didn't take, so a new tool needs
    // its own branch before this line.
    return this.executions.recordResult(args, context)
  }

  async list({ type, status, query, cursor, limit }: Filter, owner: string): Promise<LocalPlanPage> {
    const words = typeof query === 'string' ? query.trim().toLocaleLowerCase() : ''
    // Without a query `words` is empty, and since every string includes the empty one, no plan is
    // dropped by the text test.
    const plans = (await this.workspace.read(owner)).plans
      .filter(plan => (!type || plan.type === type) && (!status || plan.status === status))
      .filter(({ title, note }) => `${title}\n${note}`.toLocaleLowerCase().includes(words))
    // The cursor is an offset into the filtered list, so it belongs to the same filter that
    // produced it. Anything but digits starts from the beginning.
    const start = matches(cursor, /^\d+$/) ? Number(cursor) : 0
    // A missing, zero or non-numeric limit becomes 20, 200 becomes 50, -3 becomes 1 and 2.7
    // becomes 2. With 45 matches, cursor "20" and no limit, the page is 20 to 40 and the next
    // cursor "40"; the page after that has five items and no cursor.
    const end = start + Math.min(50, Math.max(1, Math.floor(Number(limit) || 20)))
    return {
      items: plans.slice(start, end).map(summarizePlan),
      next_cursor: end < plans.length ? String(end) : undefined,
      storage_revision: this.workspace.revision,
    }
  }

  async get(planId: unknown, owner: string): Promise<PlanSummary> {
    if (!isTextBetween(planId, 1, 180)) throw invalidInput('计划标识无效。')
    const plan = findPlan(await this.workspace.read(owner), planId)
    if (!plan) throw planNotFound()
    return summarizePlan(plan)
  }

  /**
   * Null from the store is passed on, so that the caller can tell it from a workspace without
   * plans.
   */
  async readWorkspaceDraft(owner: string): Promise<LocalPlanWorkspace | null> {
    const stored = await this.workspace.readKey(workspaceKey, owner)
    return stored === null ? null : normalizePlansWorkspace(stored)
  }

  /** The last writer wins. */
  writeWorkspaceDraft(value: unknown, owner: string): Promise<LocalPlanWorkspace> {
    // The incoming storageRevision is just a lower bound: what gets stored is one above the higher
    // of it and the highest seen so far.
    return this.workspace.replace(owner, normalizePlansWorkspace(value))
  }
}
