/*
 * Follows each run of a local plan from its start to its one result. Beginning a run marks the
 * plan as running and keeps an execution in memory; binding adds the session, thread and turn as
 * they become known; the agent, the system and the user then report through separate methods that
 * meet in one private step, which writes the result into the plan. The plan's activeExecutionId is
 * the stored link that lets a run be picked up again when memory no longer holds it. A later
 * report gets the first result back if status and summary are equal, and a conflict otherwise.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { type PlanResult, type PlanResultSummary, summarizePlanRun } from '../../../common/plans/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { RecordArguments, ResultReport } from '../tools/plan-tool-arguments.ts'
import { addResult } from './plan-results.ts'
import { accountChanged, findPlan, type PlanWorkspace, planNotFound } from './plan-workspace.ts'

/**
 * The three optional ids may be unknown when a run begins. `bind` fills them in later.
 */
interface ExecutionContext {
  owner: string
  sessionId?: string
  threadId?: string
  turnId?: string
}

/** It is open until it has a result. */
interface PlanExecution extends ExecutionContext {
  /**
   * Becomes the runId of the stored result, by which the plan's history shows whether this run has
   * already ended.
   */
  id: string
  planId: string
  startedAt: string
  result?: PlanResult
}

type Report = ResultReport & Pick<PlanResult, 'reportedBy' | 'detail'>

export const migrationStateKey = 'plans-cloud-migration-state-v1'

const executionNotFound = (message = '计划执行记录不存在。') => new DesktopError('PLAN_EXECUTION_NOT_FOUND', message)

/** The runs of local plans. The first result closes one, whether the agent, the user or the system reports it. */
export class PlanExecutions {
  private readonly executions = new Map<string, PlanExecution>()

  constructor(
    private readonly workspace: PlanWorkspace,
    private readonly clock: Clock,
  ) {}

  begin(planId: string, id: string, context: ExecutionContext): Promise<void> {
    return this.workspace.change(context.owner, workspace => {
      const plan = findPlan(workspace, planId)
      // A missing plan fails this test too, as its type is undefined.
      if (plan?.type !== 'agent') throw new DesktopError('PLAN_NOT_FOUND', '智能体计划不存在。')
      if (plan.status !== 'active') throw new DesktopError('PLAN_INACTIVE', '计划未启用。')
      // Kept after both checks, so that a refused start leaves no open execution behind. The same
      // start time goes into the execution and the plan.
      const { startedAt } = this.keep({ ...context, id, planId, startedAt: this.now() })
      plan.lastRunAt = startedAt
      plan.lastRunStatus = 'running'
      plan.lastRunSessionId = context.sessionId
      // `restore` finds the run by this id after a restart, and `record` clears it.
      plan.activeExecutionId = id
    })
  }

  bind(id: string, { owner, sessionId, threadId, turnId }: ExecutionContext): void {
    const execution = this.executions.get(id)
    // An unknown id gives the same error as another owner's execution. If the owner passed isn't
    // the one signed in, currentOwner throws first.
    if (execution?.owner !== this.workspace.currentOwner(owner)) throw executionNotFound()
    // A missing or empty id keeps the one already known: `recordResult` passes no session, and the
    // session stays.
    execution.sessionId = sessionId || execution.sessionId
    execution.threadId = threadId || execution.threadId
    execution.turnId = turnId || execution.turnId
  }

  findOpen(planId: string, sessionId?: string): string | undefined {
    const owner = this.workspace.currentOwner()
    const isOpen = (it: PlanExecution) => it.owner === owner && it.planId === planId && !it.result
    // A Map iterates in insertion order, so of several open runs the one kept first is found.
    // Without a sessionId the session doesn't matter.
    return [...this.executions.values()].find(it => isOpen(it) && (!sessionId || it.sessionId === sessionId))?.id
  }

  async recordResult(report: RecordArguments, context: ExecutionContext): Promise<PlanResultSummary> {
    const { owner, threadId, turnId } = context
    const execution = await this.restore(report.execution_id, owner)
    // One error covers an unknown execution, another account and a plan that doesn't belong to the
    // run.
    if (execution?.owner !== owner || execution.planId !== report.plan_id) {
      throw executionNotFound('当前智能体运行没有匹配的计划执行记录。')
    }
    // An id that the execution doesn't have yet falls back to the caller's own and so matches.
    // With no thread bound and turn 't1', a report from any thread passes if its turn is 't1', and
    // one from 't2' is stale.
    if ((execution.threadId ?? threadId) !== threadId || (execution.turnId ?? turnId) !== turnId) {
      throw new DesktopError('PLAN_EXECUTION_STALE', '计划执行上下文已变化，请只回填当前运行结果。')
    }
    // Comes after the test above, which it would otherwise defeat by overwriting the ids. From
    // here on the run is tied to this thread and turn.
    this.bind(execution.id, { owner, threadId, turnId })
    return this.record(execution, { ...report, reportedBy: 'agent' })
  }

  /** A result that the agent has recorded during the run stands. */
  async finalize(id: string, { status, summary }: ResultReport, context: ExecutionContext): Promise<PlanResultSummary> {
    const execution = await this.restore(id, context.owner)
    if (!execution) throw executionNotFound()
    if (execution.owner !== context.owner) throw accountChanged()
    // Returned whatever status the system reports, so closing a run can't conflict with the
    // agent's answer.
    if (execution.result) return summarizePlanRun(execution.result)
    this.bind(id, context)
    return this.record(execution, { status, summary: summary || '本次计划执行未回填结果。', reportedBy: 'system' })
  }

  async recordUserResult(planId: string, summary: string, detail: string | undefined, owner: string) {
    const { sources } = fieldsOf(await this.workspace.readKey(migrationStateKey, owner))
    // A plan id among the keys of `sources` means that the plan has been imported to the cloud,
    // where its results then belong.
    if (Object.hasOwn(fieldsOf(sources), planId)) {
      throw new DesktopError('PLAN_CLOUD_OWNED', '该旧计划已导入云端，请在云端记录中回填结果。')
    }
    const plan = findPlan(await this.workspace.read(owner), planId)
    if (!plan) throw planNotFound()
    // The user's text closes the open run of the plan's last session if memory holds one.
    const open = plan.lastRunSessionId && this.executions.get(this.findOpen(planId, plan.lastRunSessionId) ?? '')
    // Otherwise an execution is made up for this one report. It isn't kept in the map, and its new
    // id matches no earlier run in the history.
    const execution = open || { id: `manual-${newId()}`, owner, planId, startedAt: plan.lastRunAt ?? this.now() }
    // A blank summary is stored as 'missing', which leaves the plan waiting for a result instead
    // of marking it successful.
    const report: ResultReport = summary.trim()
      ? { status: 'success', summary }
      : { status: 'missing', summary: '等待补录结果。' }
    return this.record(execution, { ...report, detail, reportedBy: 'user' })
  }

  /** One that began before a restart is known by its plan alone, and takes a result from any turn. */
  private async restore(id: string, owner: string): Promise<PlanExecution | undefined> {
    // This read also checks the account, so it happens even for an execution that is already in
    // memory.
    const { plans } = await this.workspace.read(owner)
    const plan = plans.find(({ activeExecutionId }) => activeExecutionId === id)
    // The one in memory wins, since it may have a thread and turn, which the plan doesn't store.
    if (this.executions.has(id) || !plan) return this.executions.get(id)
    const startedAt = plan.lastRunAt ?? this.now()
    return this.keep({ id, owner, planId: plan.id, sessionId: plan.lastRunSessionId, startedAt })
  }

  /** The result is remembered only once it is written, or a repeated report would be told that it had been. */
  private async record(execution: PlanExecution, report: Report): Promise<PlanResultSummary> {
    execution.result = await this.workspace.change(execution.owner, workspace => {
      const plan = findPlan(workspace, execution.planId)
      if (!plan) throw planNotFound()
      // Memory is asked first, then the stored history, which also knows results from before a
      // restart.
      const first = execution.result ?? plan.executionHistory.find(({ runId }) => runId === execution.id)
      // Returning the first result leaves the workspace unchanged, so nothing is written for it.
      if (first?.status === report.status && first.summary === report.summary) return first
      if (first) throw new DesktopError('PLAN_RESULT_CONFLICT', '该执行已经回填过不同结果。')
      const result = resultOf(execution, report, this.now())
      addResult(plan, result)
      // Without this the finished run could still be restored as an open one.
      plan.activeExecutionId = undefined
      return result
    })
    return summarizePlanRun(execution.result)
  }

  private keep(execution: PlanExecution): PlanExecution {
    this.executions.set(execution.id, execution)
    return execution
  }

  private now(): string {
    return new Date(this.clock.now()).toISOString()
  }
}

/**
 * Turns a report into the stored form. Finished and reported are the same moment, that of the
 * write. Artifact ids are numbered within one result: two artifacts of plan `p` get
 * `result-artifact-0-p` and `result-artifact-1-p`, so they don't tell the runs of a plan apart.
 */
function resultOf({ id, planId, startedAt, sessionId }: PlanExecution, report: Report, now: string): PlanResult {
  const { status, reportedBy, metrics } = report
  return {
    id: `result-${newId()}`,
    runId: id,
    status,
    reportedBy,
    metrics,
    sessionId,
    startedAt,
    finishedAt: now,
    reportedAt: now,
    summary: cutText(report.summary.trim(), 10_000),
    detail: report.detail && cutText(report.detail, 30_000),
    artifacts: report.artifacts?.map(({ kind = 'local-file', label, ref }, index) => ({
      id: `result-artifact-${index}-${planId}`,
      kind,
      role: 'result',
      label,
      ref,
    })),
  }
}
