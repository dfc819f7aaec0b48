/*
 * Carries one power action from a fresh read of the computer to a settled receipt. `read` fetches
 * the computer and, for a metered start, the billing terms, and `confirm` is held back until that
 * has worked. `confirm` then fixes an id and a consent in the state, `send` posts them and polls
 * the receipt, and `finish` sorts the result. The `operation` in the state is what links attempts:
 * while it is there, another confirm repeats it, and `forget` drops it once the outcome is
 * definite.
 */
import { newId } from '../../../lib/pure/clock.ts'
import { LatestRun, pause, Store } from '../../base/index.ts'
import {
  billingConsentFields,
  type CloudBillingTerms,
  type CloudComputer,
  CloudComputerClient,
  type CloudReceipt,
  type CloudWorkspace,
  canBeStarted,
  cloudCodeText,
  cloudErrorText,
  currentTermsOf,
  isFinalRefusal,
  type PowerAction,
} from '../client/index.ts'

interface PowerState {
  computer: CloudComputer
  /** What a start agrees to. */
  terms?: CloudBillingTerms
  isRead: boolean
  confirming: boolean
  /** The service may have it, so a retry sends this very one. */
  operation?: { id: string; consent: object }
  note: string
  error: string
}

export interface PowerDependencies {
  revision: number
  computer: CloudComputer
  action: PowerAction
  onCatalog(workspace: CloudWorkspace): void
  onChanged(): void
  onClose(): void
}

export const powerWords = { start: '开机', stop: '关机' }
const maxReceiptReads = 30

/**
 * Without a completed read this is false for both actions, as the computer passed in by the caller
 * may be out of date.
 */
export function isPossible(action: PowerAction, { computer, isRead }: PowerState): boolean {
  return isRead && (action === 'start' ? canBeStarted(computer) : !['stopped', 'stopping'].includes(computer.state))
}

/** Starts or stops a computer, after a fresh look at it. */
export class PowerStore extends Store<PowerState> {
  private readonly client: CloudComputerClient
  private readonly reads = new LatestRun(this.signal)

  constructor(private readonly dependencies: PowerDependencies) {
    super({ computer: dependencies.computer, isRead: false, confirming: false, note: '', error: '' })
    this.client = new CloudComputerClient(dependencies.revision, this.signal)
  }

  protected override onStart(): void {
    void this.refresh()
  }

  refresh(): Promise<void> {
    // `read` keeps an error that is already shown, so the old one has to go first or a new failure
    // would stay hidden behind it.
    this.set({ error: '' })
    return this.read()
  }

  async confirm(): Promise<void> {
    const { action } = this.dependencies
    const { confirming, terms } = this.state
    if (confirming || !(this.state.operation || isPossible(action, this.state))) return
    // Id and consent are taken together and kept together. A retry after the terms were read again
    // still sends the consent of the first attempt.
    const operation = this.state.operation ?? { id: newId(), consent: billingConsentFields(terms) }
    this.set({ operation, confirming: true, note: '', error: '' })
    try {
      await this.send(operation)
    } catch (failure) {
      this.set({ error: cloudErrorText(failure) })
    }
    this.set({ confirming: false })
  }

  private async send({ id, consent }: NonNullable<PowerState['operation']>): Promise<void> {
    const { action, computer, onChanged } = this.dependencies
    let receipt: CloudReceipt
    try {
      receipt = await this.client.lifecycle(computer.id, action, id, consent)
    } catch (failure) {
      // Anything short of a final refusal leaves `operation` in place, and `confirm` shows the
      // error. The test has a 429 kept this way and a 409 forgotten.
      if (!isFinalRefusal(failure)) throw failure
      return this.forget(cloudErrorText(failure))
    }
    // Called on acceptance, before the result is known, and again in `finish` once it is applied.
    onChanged()
    // Ends after 30 reads, about 30 seconds plus the time of the requests. A receipt still
    // `pending` or `dispatched` then goes to `finish` as unconfirmed.
    for (let reads = 0; reads < maxReceiptReads && ['pending', 'dispatched'].includes(receipt.status); reads++) {
      await pause(1000, this.signal)
      receipt = await this.client.receipt(id)
    }
    return this.finish(receipt)
  }

  private async finish({ status, result }: CloudReceipt): Promise<void> {
    const { action, onChanged, onClose } = this.dependencies
    if (status === 'rejected') return this.forget(cloudCodeText(result.code))
    if (status !== 'applied') {
      return this.set({ note: `${powerWords[action]}结果仍待确认。可以重试原操作，或关闭弹窗后在管理页查看状态。` })
    }
    await this.forget('')
    // The store may have ended while `forget` was reading, and then the callbacks must not run.
    if (this.ended) return
    onChanged()
    onClose()
  }

  private forget(error: string): Promise<void> {
    // The error is set before the read, so a failed read can't replace the reason for the refusal.
    this.set({ operation: undefined, error })
    return this.read()
  }

  /** Its failure doesn't push out an operation's. */
  private async read(): Promise<void> {
    const { action, computer, onCatalog } = this.dependencies
    const fail = (error: string) => this.set({ error: this.state.error || error })
    // Blocks a new confirm until this read succeeds. After a failure it stays false, which is what
    // makes the dialog offer a refresh.
    this.set({ isRead: false })
    const look = async () => {
      const workspace = await this.client.workspace(computer.id)
      const needsTerms = action === 'start' && workspace.computer.service.billing !== undefined
      const terms = needsTerms ? currentTermsOf(workspace.computer, await this.client.catalog()) : undefined
      // A metered start without matching terms counts as unread, so it can't be sent without
      // consent fields.
      return { workspace, terms, isRead: !needsTerms || terms !== undefined }
    }
    await this.reads
      .run(look, ({ workspace, terms, isRead }) => {
        // Computer, terms and `isRead` are set in one step, so no confirm can pair one read's
        // terms with another's computer.
        this.set({ computer: workspace.computer, terms, isRead })
        onCatalog(workspace)
        if (!isRead) fail('电脑配置暂未更新，请刷新后再开机。')
      })
      .catch(failure => fail(cloudErrorText(failure)))
  }
}
