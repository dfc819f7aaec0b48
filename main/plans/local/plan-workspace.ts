import { DesktopError, standardError } from '../../../common/errors/index.ts'
import {
  type LocalPlan,
  type LocalPlanWorkspace,
  normalizePlansWorkspace,
  planHistoryLimit,
} from '../../../common/plans/index.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { type DraftStore, longestPlansWorkspace } from '../../sessions/index.ts'

export const workspaceKey = 'plans-workspace-v1'

export type PlanDrafts = Pick<
  DraftStore,
  'action' | 'changePlans' | 'updatePlans' | 'migrationJournal' | 'onPlansChange'
>

export interface WorkspaceDependencies {
  drafts: PlanDrafts
  findAccountKey(): string | undefined
}

export const accountChanged = () => new DesktopError('SESSION_CHANGED', '账号已变更。')
export const planNotFound = () => new DesktopError('PLAN_NOT_FOUND', '计划不存在。')

export const findPlan = ({ plans }: { plans: LocalPlan[] }, id: unknown) => plans.find(plan => plan.id === id)

/** The store adds a little itself. */
const longestText = longestPlansWorkspace - KiB

/** The oldest results make room. The store would else refuse every further run of any plan. */
export function fitToStore<Workspace extends { plans: LocalPlan[] }>(workspace: Workspace): Workspace {
  let fitting = workspace
  for (let kept = planHistoryLimit / 2; kept >= 1 && JSON.stringify(fitting).length > longestText; kept /= 2) {
    const shorten = (plan: LocalPlan) => ({ ...plan, executionHistory: plan.executionHistory.slice(-kept) })
    fitting = { ...workspace, plans: workspace.plans.map(shorten) }
  }
  return fitting
}

/** The stored plans of whoever is signed in. Each call names the account that it is meant for. */
export class PlanWorkspace {
  /** The highest that was read or written, so that a cleared workspace doesn't count from the start again. */
  revision = 0

  constructor(private readonly dependencies: WorkspaceDependencies) {}

  currentOwner(expected?: string): string {
    const owner = this.dependencies.findAccountKey()
    if (!owner) throw standardError('LOGIN_REQUIRED')
    if (expected && owner !== expected) throw accountChanged()
    return owner
  }

  async read(owner: string): Promise<LocalPlanWorkspace> {
    return this.normalize(await this.readKey(workspaceKey, owner))
  }

  readKey(key: string, owner: string): Promise<unknown> {
    return this.asOwner(owner, drafts => drafts.action({ kind: 'read', key }))
  }

  /** `change` edits the workspace that it is given. Refused once the plans are moving to the cloud. */
  change<Result>(owner: string, change: (workspace: LocalPlanWorkspace) => Result): Promise<Result> {
    return this.write(owner, 'changePlans', change)
  }

  /** The same for the decisions on proposals, which an ordinary write can't touch. */
  decide<Result>(owner: string, change: (workspace: LocalPlanWorkspace) => Result): Promise<Result> {
    return this.write(owner, 'updatePlans', change)
  }

  replace(owner: string, workspace: LocalPlanWorkspace): Promise<LocalPlanWorkspace> {
    return this.asOwner(owner, drafts =>
      drafts.changePlans(stored => {
        if (this.normalize(stored).cloudAuthority)
          throw new DesktopError('PLAN_CLOUD_OWNED', '旧计划已进入云端迁移，不能再在本机修改。')
        const value = this.withNextRevision(workspace)
        return { value, result: value }
      }, owner),
    )
  }

  /** Nothing is written for a change that leaves all as it was. */
  private write<Result>(
    owner: string,
    method: 'changePlans' | 'updatePlans',
    change: (it: LocalPlanWorkspace) => Result,
  ) {
    return this.asOwner(owner, drafts =>
      drafts[method](stored => {
        const workspace = this.normalize(stored)
        const before = JSON.stringify(workspace)
        const result = change(workspace)
        return JSON.stringify(workspace) === before
          ? { result }
          : { value: this.withNextRevision(fitToStore(workspace)), result }
      }, owner),
    )
  }

  private withNextRevision(workspace: LocalPlanWorkspace): LocalPlanWorkspace {
    this.revision = Math.max(this.revision, workspace.storageRevision) + 1
    return { ...workspace, storageRevision: this.revision }
  }

  private normalize(stored: unknown): LocalPlanWorkspace {
    const workspace = normalizePlansWorkspace(stored)
    this.revision = Math.max(this.revision, workspace.storageRevision)
    return workspace
  }

  private async asOwner<T>(owner: string, access: (drafts: PlanDrafts) => Promise<T>): Promise<T> {
    this.currentOwner(owner)
    try {
      return await access(this.dependencies.drafts)
    } finally {
      this.currentOwner(owner)
    }
  }
}
