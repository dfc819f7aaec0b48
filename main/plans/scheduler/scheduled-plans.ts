import {
  type LocalPlan,
  normalizeScheduledWorkspace,
  planLogLimit,
  type ScheduledWorkspace,
} from '../../../common/plans/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { findPlan, fitToStore, type WorkspaceDependencies, workspaceKey } from '../local/plan-workspace.ts'

/** The plans of the account for which one job of the scheduler began. */
export class ScheduledPlans {
  constructor(
    private readonly dependencies: WorkspaceDependencies & { clock: Clock },
    readonly owner: string,
  ) {}

  readonly isCurrent = (): boolean => this.dependencies.findAccountKey() === this.owner

  check(): void {
    if (!this.isCurrent()) throw new Error('PLAN_ACCOUNT_CHANGED')
  }

  async read(): Promise<ScheduledWorkspace> {
    this.check()
    return normalizeScheduledWorkspace(await this.dependencies.drafts.action({ kind: 'read', key: workspaceKey }))
  }

  /** `change` edits the plan as it is stored now, or returns false to leave it. Returns the plan when it was changed. */
  async mutate(id: string, change: (plan: LocalPlan) => unknown): Promise<LocalPlan | undefined> {
    this.check()
    return this.dependencies.drafts.changePlans(stored => {
      const workspace = normalizeScheduledWorkspace(stored)
      const plan = findPlan(workspace, id)
      return plan && change(plan) !== false ? { value: fitToStore(workspace), result: plan } : { result: undefined }
    }, this.owner)
  }

  async markFailed(id: string, line: string, markers: Partial<LocalPlan> = {}): Promise<void> {
    await this.mutate(id, plan => this.log(Object.assign(plan, markers, { lastRunStatus: 'failed' }), line))
  }

  log(plan: LocalPlan, line: string): void {
    const time = new Date(this.dependencies.clock.now()).toLocaleString('zh-CN')
    plan.logs = [...plan.logs, `${time} · ${line}`].slice(-planLogLimit)
  }
}
