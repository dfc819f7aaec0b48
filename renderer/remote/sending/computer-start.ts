/*
 * Compares the terms a computer last ran under with those in the current catalogue, and either
 * starts it at once or keeps the new terms in `asking` until `confirm` or `cancel`. The start
 * itself, and the errors, go through the operation engine.
 */
import { LatestRun, Store } from '../../base/index.ts'
import {
  type CloudBillingTerms,
  type CloudComputer,
  CloudComputerClient,
  cloudErrorText,
  currentTermsOf,
} from '../client/index.ts'
import type { OperationEngine } from './operation-engine.ts'
import { startOperation } from './operation-forms.ts'

interface StartState {
  /** Terms that have changed since the computer last ran, while the user is asked about them. */
  asking?: { computerId: string; terms: CloudBillingTerms }
}

/** Starts a stopped computer, but never under terms that the user hasn't agreed to. */
export class ComputerStart extends Store<StartState> {
  private readonly reads = new LatestRun(this.signal)

  constructor(
    private readonly revision: number,
    private readonly operations: OperationEngine,
  ) {
    super({})
  }

  async request(computer: CloudComputer): Promise<void> {
    // Without billing there are no terms to compare, so the catalogue isn't read.
    if (!computer.service.billing) return this.startUnder(computer.id)
    try {
      await this.reads.run(
        signal => new CloudComputerClient(this.revision, signal).catalog(),
        catalog => this.compare(computer, currentTermsOf(computer, catalog)),
      )
    } catch (failure) {
      this.operations.showError(cloudErrorText(failure))
    }
  }

  confirm(): void {
    // Read before `cancel`, which clears it.
    const { asking } = this.state
    this.cancel()
    if (asking) this.startUnder(asking.computerId, asking.terms)
  }

  cancel(): void {
    // A catalogue still being read must not raise the question, or start the computer, after the
    // user has cancelled.
    this.reads.abort()
    this.set({ asking: undefined })
  }

  private compare({ id, service }: CloudComputer, terms: CloudBillingTerms | undefined): void {
    // One difference is enough to ask: tariff version 1 on the computer and 2 in the catalogue
    // does, even if the other two agree.
    const fields = ['rules_version', 'tariff_version', 'mode'] as const
    if (!terms) this.operations.showError('计费规则暂时无法读取，请稍后重试。')
    else if (fields.every(field => terms[field] === service.billing?.[field])) this.startUnder(id, terms)
    else this.set({ asking: { computerId: id, terms } })
  }

  private startUnder(computerId: string, terms?: CloudBillingTerms): void {
    void this.operations.carryOut(startOperation(computerId, terms))
  }
}
