/*
 * Carries a plan's run from a due occurrence to a recorded outcome. A start first claims the
 * occurrence in the stored plan, then opens an execution and launches a session for it. The end
 * comes later and separately, with the turn that finished, which is matched to plans by session. A
 * window that runs out merely stops its session, and the outcome still arrives through that turn.
 * The collections in memory link these steps and are empty in a new process, so the end of a turn
 * can also be matched through stored plans and open executions.
 */
import type { LocalPlan, PlanAssociation, PlanOccurrence, PlanResult } from '../../../common/plans/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import type { CompletedTurn, SessionManager } from '../../sessions/index.ts'
import type { PlanExecutions } from '../local/plan-executions.ts'
import { addResult, startFailed, unreportedStatus } from '../local/plan-results.ts'
import { isActiveAgentPlan } from './due-occurrence.ts'
import type { ScheduledPlans } from './scheduled-plans.ts'

export interface PlanRunDependencies {
  sessions: Pick<SessionManager, 'runLocalPlan' | 'stopLocalPlan' | 'currentSessionId'>
  executions: PlanExecutions
  clock: Clock
  /** For a failure that no user sees. */
  report(failure: unknown): void
}

type EndedTurn = Pick<CompletedTurn, 'sessionId' | 'status' | 'finishedAt' | 'artifacts'>

/**
 * The keys are the statuses that unreportedStatus gives. The summary goes into the result, while
 * the line is logged on the plan only where there is no execution to finalize.
 */
const endings = {
  missing: { summary: '智能体已执行完成，请回填执行结果。', line: '本地执行完成，等待回填结果' },
  success: { summary: '本次执行完成。', line: '本地执行完成' },
  failed: { summary: '本次执行失败。', line: '本地执行失败' },
}

/** Starts the run of an occurrence, ends its window and records how its turn ended. One call at a time. */
export class PlanRuns {
  /** By plan, for the runs that this process started. */
  private readonly executionIds = new Map<string, string>()
  /**
   * By plan. An entry appears once the launch has succeeded and goes when the window ends or the
   * turn does, whichever is handled first.
   */
  private readonly activeWindows = new Map<string, { sessionId: string; endAt: number }>()
  /** The sessions that were stopped at the end of their window, which is no failure. */
  private readonly plannedStops = new Set<string>()

  constructor(private readonly dependencies: PlanRunDependencies) {}

  /** The occurrence is taken first, and stays taken whatever fails after that. */
  async start(plans: ScheduledPlans, due: LocalPlan, occurrence: PlanOccurrence): Promise<void> {
    // This branch never reaches take, so the occurrence key is stored together with the failure.
    if (due.scheduleMode === 'window' && due.sessionTarget === 'existing') {
      return plans.markFailed(due.id, '持续执行必须使用新建会话', { lastOccurrenceKey: occurrence.key })
    }
    // The due plan may be older than the stored one, so take decides on the stored plan. Nothing
    // comes back when the plan is gone, inactive or already has this key, and then no session is
    // launched.
    const plan = await plans.mutate(due.id, stored => this.take(stored, occurrence))
    if (!plan) return
    const executionId = `execution-${newId()}`
    try {
      const sessionId = await this.launch(plans, plan, executionId)
      if (occurrence.endAt) this.activeWindows.set(plan.id, { sessionId, endAt: occurrence.endAt })
    } catch (error) {
      this.dependencies.report(error)
      await this.noteFailedStart(plans, plan.id, executionId)
    }
  }

  async noteFailedStart(plans: ScheduledPlans, planId: string, executionId: string | undefined): Promise<void> {
    const { executions, report } = this.dependencies
    const result = { status: 'failed', summary: startFailed } as const
    // A failure here is reported and not thrown, so that the plan below still leaves the running
    // state.
    if (executionId) await executions.finalize(executionId, result, { owner: plans.owner }).catch(report)
    this.executionIds.delete(planId)
    await plans.markFailed(planId, startFailed)
  }

  /** Returns whether the plan's window has just ended. Its outcome comes with the end of the stopped turn. */
  async finishWindow(plans: ScheduledPlans, plan: LocalPlan, now: number): Promise<boolean> {
    const window = this.activeWindows.get(plan.id)
    // The end itself belongs to the time after the window: with endAt at 1000, a tick at 999
    // leaves the run alone and one at 1000 stops it.
    if (!window || now < window.endAt || plan.lastRunStatus !== 'running') return false
    const { sessions, report } = this.dependencies
    const sessionId = sessions.currentSessionId(window.sessionId)
    this.activeWindows.delete(plan.id)
    // The mark is set before the stop, so it is there however soon the turn's end is handled. If
    // the stop fails it is taken back, or a later end of this session would count as completed.
    this.plannedStops.add(sessionId)
    try {
      await sessions.stopLocalPlan(sessionId)
    } catch (error) {
      report(error)
      this.plannedStops.delete(sessionId)
      await plans.markFailed(plan.id, '时段结束时停止执行失败')
    }
    // Also true when the stop failed, so the tick starts no new occurrence of this plan in the
    // same pass.
    return true
  }

  /** Returns the plans whose run this turn was. */
  async endTurn(plans: ScheduledPlans, all: LocalPlan[], turn: EndedTurn): Promise<LocalPlan[]> {
    const { executions, sessions, report } = this.dependencies
    // A session's id can change after its launch, so both sides are resolved to the current id
    // before they are compared.
    const sessionId = sessions.currentSessionId(turn.sessionId)
    const isItsSession = ({ lastRunSessionId: id }: LocalPlan) => id && sessions.currentSessionId(id) === sessionId
    // The deletion stands first so that it happens for a completed turn too. A planned stop thus
    // counts once, and turns an interrupted status into a completed one.
    const hasCompleted = this.plannedStops.delete(sessionId) || turn.status === 'completed'
    const ended: LocalPlan[] = []
    for (const plan of all.filter(isItsSession)) {
      const executionId =
        this.executionIds.get(plan.id) ?? plan.activeExecutionId ?? executions.findOpen(plan.id, sessionId)
      // A session can go on after the plan's run in it is over. With no execution and no running
      // status, this turn is such a later one and changes nothing.
      if (!executionId && plan.lastRunStatus !== 'running') continue
      // The scheduler leaves these plans out when it looks for event triggers, so a run's end
      // doesn't set off its own plan.
      ended.push(plan)
      this.executionIds.delete(plan.id)
      this.activeWindows.delete(plan.id)
      const status = unreportedStatus(plan, hasCompleted)
      const { summary } = endings[status]
      if (executionId)
        await executions.finalize(executionId, { status, summary }, { owner: plans.owner, sessionId }).catch(report)
      else await this.recordWithoutExecution(plans, plan, turn, status)
    }
    return ended
  }

  /**
   * Edits the plan only after both checks, and false tells mutate to store nothing. The second
   * check keeps one occurrence from running twice.
   */
  private take(plan: LocalPlan, { key }: PlanOccurrence): boolean {
    if (!isActiveAgentPlan(plan) || plan.lastOccurrenceKey === key) return false
    plan.lastOccurrenceKey = key
    plan.lastRunAt = new Date(this.dependencies.clock.now()).toISOString()
    plan.lastRunStatus = 'running'
    plan.eventMatchedAt = undefined
    plan.runCount = (plan.runCount ?? 0) + 1
    return true
  }

  private async launch(plans: ScheduledPlans, plan: LocalPlan, executionId: string): Promise<string> {
    const { executions, sessions } = this.dependencies
    const { owner } = plans
    // The execution has to exist before the session starts, since the session is given its id.
    await executions.begin(plan.id, executionId, { owner })
    const { sessionId, projectId, turnId } = await sessions.runLocalPlan({
      title: plan.title,
      note: plan.note + windowInstruction(plan),
      projectId: plan.projectId ?? '',
      sessionTarget: plan.sessionTarget,
      sessionId: plan.sessionId,
      localPlan: { planId: plan.id, executionId },
    })
    // A message that is held back has no turn yet, and its session gets another id with the first one.
    executions.bind(executionId, { owner, sessionId, threadId: turnId && sessionId, turnId })
    this.executionIds.set(plan.id, executionId)
    // From here on endTurn can match the session to the plan. A project that was already chosen
    // stays, and an empty one is filled, because findRunEnd gives up without a project.
    await plans.mutate(plan.id, stored => {
      stored.lastRunSessionId = sessionId
      stored.projectId ||= projectId
    })
    return sessionId
  }

  private recordWithoutExecution(
    plans: ScheduledPlans,
    { id }: LocalPlan,
    turn: EndedTurn,
    status: keyof typeof endings,
  ) {
    const { sessionId, finishedAt, artifacts } = turn
    const { summary, line } = endings[status]
    const now = this.dependencies.clock.now()
    const result: PlanResult = {
      id: `result-${now}`,
      runId: sessionId,
      sessionId,
      status,
      summary,
      finishedAt,
      reportedBy: 'system',
      reportedAt: new Date(now).toISOString(),
      artifacts: artifacts.map(fileResult),
    }
    // Result and log line go into one change, so neither is stored without the other.
    return plans.mutate(id, plan => {
      addResult(plan, result)
      plans.log(plan, line)
    })
  }
}

/** A window has one session, and repeating the task in it is left to the agent. */
function windowInstruction({ scheduleMode, time, intervalMinutes = 5 }: LocalPlan): string {
  if (scheduleMode !== 'window') return ''
  return `\n\n【本机持续执行窗口】${time ?? '开始时'} 至结束时间，按每 ${intervalMinutes} 分钟执行一次；结束前保存记录，窗口结束后停止本次任务。`
}

function fileResult(path: string): PlanAssociation {
  // Both kinds of slash separate, so out\a.md is labelled a.md. A path such as out/ ends in an
  // empty part and keeps the whole path as its label.
  const label = path.split(/[/\\]/).at(-1) || path
  return { id: `local-file-${path}`, kind: 'local-file', role: 'result', label, ref: path, path }
}
