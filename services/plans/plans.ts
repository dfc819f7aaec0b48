import { isDeepStrictEqual } from 'node:util'
import { minuteMs } from '../store/durations.ts'
import { newHexId } from '../store/tokens.ts'
import { checkConfig, isRebinding, startsByItself } from './config/config-rules.ts'
import type { PlanConfig } from './config/plan-config.ts'
import { firstDueFrom, onlyTimeOf } from './config/schedule.ts'
import type { Plan } from './records/plan-store.ts'
import type { PlanRecords } from './records/records.ts'
import type { Run } from './records/run-store.ts'
import { refusal } from './refusals.ts'
import type { Runs } from './runs.ts'

type Status = PlanConfig['status']
export type StatusAction = keyof typeof actionsFrom

/** The statuses in which each action is offered. */
const actionsFrom = {
  pause: ['active'],
  activate: ['draft', 'paused'],
  complete: ['draft', 'active', 'paused'],
  reopen: ['done', 'archived'],
  archive: ['draft', 'active', 'paused', 'done'],
} satisfies Record<string, Status[]>

/** Every change of a plan's config, with what follows from it for its schedule and its runs. */
export class Plans {
  constructor(
    private readonly records: PlanRecords,
    private readonly runs: Runs,
  ) {}

  /** For a change by somebody who saw this revision. */
  readAt(accountId: number, id: string, revision: number): Plan {
    const plan = this.records.planStore.readOwn(accountId, id)
    if (plan.revision !== revision) throw refusal('PLAN_REVISION_CONFLICT')
    return plan
  }

  check(accountId: number, config: PlanConfig): void {
    checkConfig(config, place => this.records.targets.find(accountId, place))
  }

  create(accountId: number, config: PlanConfig): Plan {
    this.check(accountId, config)
    return this.add(accountId, config)
  }

  /** Unchecked, since an old plan is kept whatever it lacks. */
  add(accountId: number, config: PlanConfig, migrationId?: string): Plan {
    const plan = {
      id: newHexId(),
      accountId,
      revision: 1,
      bindingRevision: 1,
      config,
      migrationId,
      ...this.arm(config),
    }
    this.records.planStore.save(plan)
    this.records.noteEffect({ name: 'plan.created', accountId })
    return plan
  }

  edit(plan: Plan, config: PlanConfig): Plan {
    const isBusy = this.records.runStore.findOpen(plan.id) || (startsByItself(plan.config) && startsByItself(config))
    if (isBusy && isRebinding(plan.config, config)) throw refusal('PLAN_PAUSE_BEFORE_REBIND')
    if (config.status === 'active') this.requireHandedOver(plan)
    this.check(plan.accountId, config)
    return this.write(plan, config)
  }

  act(plan: Plan, action: StatusAction): Plan {
    const { config } = plan
    if (!actionsFrom[action].some(status => status === config.status)) throw refusal('PLAN_ACTION_UNAVAILABLE')
    const status = statusAfter(action, config)
    return status === 'active' ? this.edit(plan, { ...config, status }) : this.write(plan, { ...config, status })
  }

  delete(plan: Plan): Plan {
    return this.write({ ...plan, isDeleted: true }, { ...plan.config, status: 'archived' })
  }

  /** A plan for one time is done when a run has succeeded and that time is past. */
  noteOutcome(run: Run): void {
    const plan = this.records.planStore.read(run.planId)
    const { config, nextDueAt } = plan
    const isOver = config.schedule.repeat === 'once' && nextDueAt === undefined && startsByItself(config)
    if (run.state === 'success' && isOver && this.records.runStore.findLatest(plan.id)?.id === run.id) {
      this.write(plan, { ...config, status: 'done' })
    }
  }

  private write(before: Plan, config: PlanConfig): Plan {
    const { planStore, occurrenceStore, noteEffect } = this.records
    const timingOf = ({ type, status, schedule }: PlanConfig) => [type, status, schedule]
    const keepsTiming = isDeepStrictEqual(timingOf(before.config), timingOf(config))
    const plan: Plan = {
      ...before,
      ...(!keepsTiming && this.arm(config)),
      config,
      revision: before.revision + 1,
      bindingRevision: before.bindingRevision + Number(isRebinding(before.config, config)),
    }
    planStore.save(plan)
    noteEffect({ name: 'plan.changed', accountId: plan.accountId })
    if (keepsTiming) return plan

    const reason = startsByItself(config) ? undefined : 'PLAN_PAUSED'
    for (const waiting of occurrenceStore.waitingOf(plan))
      occurrenceStore.settle(plan, waiting, { state: 'skipped', reason })
    if (!startsByItself(config)) this.runs.dropUnsent(plan)
    if (config.status === 'done') occurrenceStore.completeAll(plan)
    return plan
  }

  /**
   * Times are chosen by the minute, so the one that has begun still counts. An only time counts even when it is past,
   * as after a slow confirmation: it runs late or stands as expired, where it would else vanish without a trace.
   * A window has many, so one that is over is refused.
   */
  private arm({ type, status, schedule }: PlanConfig): Pick<Plan, 'armedAt' | 'nextDueAt'> {
    const now = this.records.now()
    if (status !== 'active') return { armedAt: now, nextDueAt: undefined }
    const nextDueAt = onlyTimeOf(schedule) ?? firstDueFrom(schedule, now - (now % minuteMs))
    const isLeftWithoutTime = nextDueAt === undefined && schedule.mode === 'window' && schedule.trigger !== 'event'
    if (isLeftWithoutTime && type === 'agent') {
      throw refusal('PLAN_INVALID', { message: '时间窗口内已没有可执行的时间，请把它改到以后。' })
    }
    return { armedAt: now, nextDueAt }
  }

  /** Until then its old computer may still run it. */
  private requireHandedOver({ migrationId }: Plan): void {
    if (!migrationId) return
    const sql = 'SELECT state FROM plan_migrations WHERE id = ?'
    const state = this.records.database.find<{ state: string }>(sql, migrationId)?.state
    if (state === 'imported_inactive') throw refusal('PLAN_MIGRATION_NOT_QUIESCED')
    if (state !== 'server_owned') throw refusal('PLAN_MIGRATION_HANDOFF_REQUIRED')
  }
}

function statusAfter(action: StatusAction, { type }: PlanConfig): Status {
  // An agent plan that comes back from the archive doesn't start before it is asked to.
  const reopen = type === 'human' ? 'active' : 'paused'
  return ({ pause: 'paused', activate: 'active', complete: 'done', archive: 'archived', reopen } as const)[action]
}
