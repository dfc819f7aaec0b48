import type { LocalPlan, PlanOccurrence } from '../../../common/plans/index.ts'
import type { EventSource, Unsubscribe } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { CompletedTurn } from '../../sessions/index.ts'
import { dueOccurrence, eventOccurrence, isActiveAgentPlan } from './due-occurrence.ts'
import { matchesEvent } from './event-match.ts'
import { type PlanRunDependencies, PlanRuns } from './plan-runs.ts'
import { findRunEnd, type RunEndDependencies } from './run-end.ts'
import { ScheduledPlans } from './scheduled-plans.ts'

export interface SchedulerDependencies extends RunEndDependencies, PlanRunDependencies {
  turns: EventSource<{ 'local-turn-completed': [turn: CompletedTurn] }>
  /** Where plans move to the cloud, no run starts here; those that exist are still followed. */
  holdNewExecutions: boolean
}

export const planSchedulerTickMs = 15_000

/**
 * Starts local plans at their time or on a turn's end. Each job reads the plans as they are stored when its turn comes:
 * the value that came with a change may be older than what a job before it has written.
 */
export class LocalPlanScheduler {
  private readonly queue = new SerialQueue()
  private readonly timers = new Timers()
  private readonly runs: PlanRuns
  private readonly subscriptions: Unsubscribe[]
  /** The accounts whose plans are moving to the cloud. */
  private readonly cloudTransitions = new Set<string>()
  private phase: 'new' | 'running' | 'paused' | 'stopped' = 'new'
  private isTickQueued = false

  constructor(private readonly dependencies: SchedulerDependencies) {
    this.runs = new PlanRuns(dependencies)
    this.subscriptions = [
      dependencies.drafts.onPlansChange(() => this.queueTick()),
      dependencies.turns.on('local-turn-completed', turn => this.enqueue(plans => this.handleTurn(plans, turn))),
    ]
  }

  start(): void {
    if (this.phase !== 'new') return
    this.phase = 'running'
    if (!this.dependencies.holdNewExecutions) this.enqueue(plans => this.endForgottenRuns(plans))
    this.timers.every(planSchedulerTickMs, () => {
      followTimeZone()
      this.queueTick()
    })
    this.queueTick()
  }

  /** What happens until `resume` is not made up. */
  pause(): void {
    if (this.phase === 'running') this.phase = 'paused'
  }

  resume(): void {
    if (this.phase !== 'paused') return
    this.phase = 'running'
    this.queueTick()
  }

  stop(): Promise<void> {
    this.phase = 'stopped'
    this.timers.close()
    for (const unsubscribe of this.subscriptions) unsubscribe()
    return this.idle()
  }

  /** Resolves when the jobs that are queued now have ended. */
  idle(): Promise<void> {
    return this.queue.idle()
  }

  /** After it no run of this account starts, also none that was decided before, and its plans take no ordinary write. */
  async quiesceForCloud(owner: string): Promise<void> {
    this.cloudTransitions.add(owner)
    await this.idle()
    new ScheduledPlans(this.dependencies, owner).check()
    await this.dependencies.drafts.updatePlans(stored => {
      const workspace = fieldsOf(stored)
      return {
        value: workspace.cloudAuthority ? undefined : { ...workspace, cloudAuthority: 'cloud-pending' },
        result: null,
      }
    }, owner)
  }

  private queueTick(): void {
    if (this.isTickQueued) return
    this.isTickQueued = true
    void this.queue.run(() => {
      this.isTickQueued = false
    })
    this.enqueue(plans => this.tick(plans))
  }

  private enqueue(job: (plans: ScheduledPlans) => Promise<void>): void {
    const { findAccountKey, report } = this.dependencies
    const runIfAwake = () => {
      const owner = findAccountKey()
      return this.phase === 'running' && owner ? job(new ScheduledPlans(this.dependencies, owner)) : undefined
    }
    this.queue.run(runIfAwake).catch(report)
  }

  /** A run that was going on when the last process ended: its turn is over, and nobody was told. */
  private async endForgottenRuns(plans: ScheduledPlans): Promise<void> {
    for (const plan of (await plans.read()).plans.filter(({ lastRunStatus }) => lastRunStatus === 'running')) {
      const { id, lastRunSessionId: sessionId, activeExecutionId } = plan
      if (!sessionId) {
        await this.runs.noteFailedStart(plans, id, activeExecutionId)
        continue
      }
      const end = await findRunEnd(this.dependencies, plans, plan).catch(this.dependencies.report)
      if (!end) continue
      const status = end.hasCompleted ? 'completed' : 'interrupted'
      const finishedAt = new Date(end.at).toISOString()
      await this.runs.endTurn(plans, [plan], { sessionId, status, finishedAt, artifacts: [] })
    }
  }

  private async tick(plans: ScheduledPlans): Promise<void> {
    const workspace = await plans.read()
    const now = this.dependencies.clock.now()
    for (const plan of workspace.plans.filter(isActiveAgentPlan)) {
      if (this.phase === 'stopped') return
      if (!(await this.runs.finishWindow(plans, plan, now))) await this.run(plans, plan, dueOccurrence(plan, now))
    }
  }

  private async handleTurn(plans: ScheduledPlans, turn: CompletedTurn): Promise<void> {
    const all = (await plans.read()).plans
    const ended = await this.runs.endTurn(plans, all, turn)
    const listening = all.filter(plan => !ended.includes(plan) && isActiveAgentPlan(plan) && plan.trigger !== 'time')
    for (const plan of listening) {
      if (await matchesEvent(plan, turn)) await this.trigger(plans, plan, turn)
    }
  }

  private async trigger(plans: ScheduledPlans, plan: LocalPlan, { sessionId, finishedAt }: CompletedTurn) {
    const { clock } = this.dependencies
    if (plan.trigger === 'event') {
      const occurrence = eventOccurrence(`${plan.id}:event:${sessionId}:${finishedAt}`, clock.now())
      return this.run(plans, plan, occurrence.key === plan.lastOccurrenceKey ? undefined : occurrence)
    }
    const matched = await plans.mutate(plan.id, stored => {
      stored.eventMatchedAt = finishedAt
    })
    if (matched) await this.run(plans, matched, dueOccurrence(matched, clock.now()))
  }

  private async run(plans: ScheduledPlans, plan: LocalPlan, occurrence: PlanOccurrence | undefined): Promise<void> {
    if (!occurrence || this.dependencies.holdNewExecutions || this.cloudTransitions.has(plans.owner)) return
    if (!(await plans.read()).cloudAuthority) await this.runs.start(plans, plan, occurrence)
  }
}

/** Node reads the computer's time zone only once, and again when `TZ` is removed, even where it wasn't set. */
function followTimeZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ
}
