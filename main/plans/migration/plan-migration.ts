/*
 * Repeats migration passes on a timer and tells callers how far the move has come. `migrate` lets
 * callers share one pass, and each pass gets its own fence, tied to the account it began with. The
 * message of the latest pass is kept in `progress`, from which `status` takes its text, while the
 * count is read from the store each time.
 */
import { hasCode } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { PlanMigrationStatus } from '../../../common/plans/index.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { planSchedulerTickMs } from '../scheduler/local-plan-scheduler.ts'
import { type MigrationDependencies, MigrationPass } from './migration-pass.ts'

const messages = {
  underWay: '旧计划正在自动同步到云端，无需手动迁移。',
  someRemain: '旧计划正在后台同步或等待原任务结束；已完成的迁移不会重复执行。',
  serviceNotReady: '旧计划已保留，云端就绪后将自动同步。',
  failed: '旧计划已安全保留，正在后台重试同步。',
}

/** Moves the account's local plans to the cloud, in the background, and tries again until none is left. */
export class PlanMigration {
  private readonly timers = new Timers()
  private readonly passes = new SingleFlight<PlanMigrationStatus>()
  private latestPass: Promise<unknown> = Promise.resolve()
  /**
   * Carries its owner so that `status` doesn't show one account the message of another.
   */
  private progress?: { owner: string; message: string }
  private isStopped = false

  constructor(private readonly dependencies: MigrationDependencies) {}

  async start(): Promise<void> {
    const { account, report } = this.dependencies
    // A failed pass is reported rather than thrown, so the next attempt is still scheduled below.
    if (account.signedInRevision !== undefined) await this.migrate().catch(report)
    this.timers.after(planSchedulerTickMs, () => this.start())
  }

  async stop(): Promise<void> {
    // Set before the wait, because the fence of a pass under way reads this flag.
    this.isStopped = true
    this.timers.close()
    await Promise.allSettled([this.latestPass])
  }

  async status(): Promise<PlanMigrationStatus> {
    const { owner, pass } = this.newPass()
    const { length } = await pass.readPending()
    return statusOf(length, this.progress?.owner === owner ? this.progress.message : messages.underWay)
  }

  /** Joins the pass that is under way, if there is one. */
  migrate(): Promise<PlanMigrationStatus> {
    const pass = this.passes.run(() => this.migrateAutomatically())
    this.latestPass = pass
    return pass
  }

  private async migrateAutomatically(): Promise<PlanMigrationStatus> {
    const { owner, pass, fence } = this.newPass()
    try {
      const { length } = await pass.readPending()
      this.progress = { owner, message: messages.underWay }
      // With nothing pending, the service isn't asked and neither journal nor backup is created.
      const remaining = length > 0 ? await pass.run() : 0
      if (remaining > 0) this.progress = { owner, message: messages.someRemain }
      return statusOf(remaining, messages.someRemain)
    } catch (error) {
      // If this throws, its error replaces the caught one and `progress` stays untouched, since
      // the pass no longer speaks for the current account.
      fence.check()
      const isNotReady = hasCode(error, 'PLAN_MIGRATION_DISABLED')
      this.progress = { owner, message: isNotReady ? messages.serviceNotReady : messages.failed }
      throw error
    }
  }

  private newPass() {
    const { account } = this.dependencies
    const owner = account.accountKey()
    const fence = new Fence(() => [account.findAccountKey(), account.generation, this.isStopped])
    return { owner, fence, pass: new MigrationPass(this.dependencies, owner, fence) }
  }
}

function statusOf(remaining: number, message: string): PlanMigrationStatus {
  return { remaining, reviewReady: false, message: remaining > 0 ? message : '' }
}
