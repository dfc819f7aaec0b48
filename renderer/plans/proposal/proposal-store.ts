/*
 * Follows what becomes of one plan proposal by asking the desktop for its status and taking the
 * phase from the answer. A check runs at the start, after a pushed plan change, on request, at the
 * expiry time and after each decision. The checks share one `LatestRun` and one expiry timer; a
 * decision stops both before it sends its request, and then hands over to a new check.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, type CancelTimer, LatestRun, Store } from '../../base/index.ts'
import type { PlanProposal } from './plan-proposal.ts'

interface ProposalState {
  /** `checking`, `confirming`, `cancelling`, `error`, or what the desktop reports. */
  phase: string
  /** The plan was confirmed, and has been deleted since. */
  deleted: boolean
  expanded: boolean
  message: string
}

interface ProposalDependencies {
  desktop: DesktopApi
  proposal: PlanProposal
  revision: number
  expanded: boolean
  onExpanded: (expanded: boolean) => void
}

const checkFailure = '暂时无法核对计划状态，请重试。'
const actionFailure = '操作未完成，请重试。'

export const isDeciding = (phase: string) => phase === 'confirming' || phase === 'cancelling'

/** Follows one proposal. A decision's own answer isn't trusted to tell what became of it: a check follows each. */
export class ProposalStore extends Store<ProposalState> {
  private readonly checks = new LatestRun(this.signal)
  private cancelExpiry?: CancelTimer

  constructor(private readonly dependencies: ProposalDependencies) {
    super({ phase: 'checking', deleted: false, expanded: dependencies.expanded, message: '' })
  }

  protected override onStart(): void {
    // A push during a decision is skipped, since its check could replace `confirming` or
    // `cancelling` too early. The check that ends `decide` catches up.
    this.endWithView(this.dependencies.desktop.onLocalPlanChanged(() => !isDeciding(this.state.phase) && this.check()))
    void this.check()
  }

  recheck(): Promise<void> {
    this.set({ phase: 'checking', message: '' })
    return this.check()
  }

  setExpanded(expanded: boolean): void {
    this.set({ expanded })
    this.dependencies.onExpanded(expanded)
  }

  async decide(kind: 'confirm-proposal' | 'cancel-proposal'): Promise<void> {
    // No await stands between this test and the new phase below, so a second click finds
    // `confirming` or `cancelling` and returns.
    if (this.state.phase !== 'pending') return
    const { desktop, proposal, revision } = this.dependencies
    this.checks.abort()
    this.cancelExpiry?.()
    this.set({ phase: kind === 'confirm-proposal' ? 'confirming' : 'cancelling', message: '' })
    const request = { kind, proposalId: proposal.proposalId, revision }
    const result = await askDesktop(() => desktop.localPlan(request), actionFailure)
    await this.check(result.ok ? '' : result.message || actionFailure)
  }

  private check(messageIfPending = ''): Promise<void> {
    const { desktop, proposal, revision } = this.dependencies
    const request = {
      kind: 'proposal-status',
      proposalId: proposal.proposalId,
      planId: proposal.plan.id,
      revision,
    } as const
    return this.checks.run(
      () => askDesktop(() => desktop.localPlan(request), checkFailure),
      result => {
        this.cancelExpiry?.()
        if (!result.ok) return this.set({ phase: 'error', message: result.message || checkFailure })
        const { state: phase, deleted = false } = result.value
        // Must run before the phase is set, as it needs the former one. A proposal found confirmed
        // from `checking`, as at the start, stays as expanded as it was.
        if (phase === 'confirmed' && ['pending', 'confirming'].includes(this.state.phase)) this.setExpanded(false)
        this.set({ phase, deleted, message: phase === 'pending' ? messageIfPending : '' })
        if (phase === 'pending') this.checkAtExpiry()
      },
    )
  }

  private checkAtExpiry(): void {
    // With 60,000 ms left, the check comes after 60,010. If that still finds `pending`, about -10
    // ms are left and the next follows after 5 seconds. An unreadable date gives NaN and no timer.
    const leftMs = Date.parse(this.dependencies.proposal.expiresAt) - Date.now()
    if (Number.isNaN(leftMs)) return
    // Still pending after its time: the service's clock is behind ours, and it mustn't be asked without pause.
    this.cancelExpiry = this.timers.after(leftMs < 0 ? 5000 : leftMs + 10, () => void this.check())
  }
}
