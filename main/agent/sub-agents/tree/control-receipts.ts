/*
 * Sends control requests to the runtime and keeps the latest receipt per client action id. `send`
 * joins a request that is already running, `submit` checks and stores the answer, and `refresh`
 * later asks again about receipts that are still open. When an answer is lost on the way, the
 * receipt is read back instead of repeating the control.
 */
import type { ControlReceipt, RequestParams } from '../../../../common/runtime/index.ts'
import { dropOldest } from '../../../../lib/pure/ring.ts'
import { SingleFlight } from '../../../../lib/pure/waiting/single-flight.ts'
import { RuntimeRpcError } from '../../runtime-errors.ts'
import type { RootLink } from '../root-link.ts'

export type AgentControlRequest = RequestParams<'agent/control'>

const maxKept = 100
const refreshIntervalMs = 3000

/**
 * These statuses can still change, so `refresh` keeps asking about them. It leaves receipts with
 * other statuses alone.
 */
export const isOpenReceipt = ({ status }: ControlReceipt): boolean =>
  ['accepted', 'queued', 'submitted', 'stopping'].includes(status)

const isReceiptOf = (receipt: ControlReceipt, action: Omit<ControlReceipt, 'status'>) =>
  receipt.clientActionId === action.clientActionId && receipt.targetThreadId === action.targetThreadId

/** Sends each control once, and follows its receipt until that is final. */
export class ControlReceipts {
  private readonly kept = new Map<string, ControlReceipt>()
  private readonly sending = new Map<string, { body: string; receipt: Promise<ControlReceipt> }>()
  private readonly refreshing = new SingleFlight<void>()
  /**
   * Lets the first refresh through. With 0, an unforced call 1200 ms after the clock's start would
   * be held back, as 1200 < 3000.
   */
  private refreshedAt = Number.NEGATIVE_INFINITY

  constructor(private readonly dependencies: RootLink) {}

  /** In the order of their arrival. */
  get all(): ControlReceipt[] {
    return [...this.kept.values()]
  }

  async send(request: AgentControlRequest): Promise<ControlReceipt> {
    const body = JSON.stringify(request)
    const running = this.sending.get(request.clientActionId)
    // One id stands for one request. A repeat with the same body shares the running promise, while
    // a different body under that id is refused.
    if (running && running.body !== body) throw new Error('AGENT_ACTION_CONFLICT')
    if (running) return running.receipt
    const receipt = this.submit(request).finally(() => this.sending.delete(request.clientActionId))
    this.sending.set(request.clientActionId, { body, receipt })
    return receipt
  }

  async refresh(force: boolean): Promise<void> {
    if (!force && performance.now() - this.refreshedAt < refreshIntervalMs) return
    await this.refreshing.run(async () => {
      // Set before the reads, so that a refresh that fails also counts towards the interval.
      this.refreshedAt = performance.now()
      for (const open of this.all.filter(isOpenReceipt)) {
        const receipt = await this.read(open.clientActionId)
        // An unchanged receipt is skipped, so listeners hear of real differences only.
        if (!receipt || !isReceiptOf(receipt, open) || JSON.stringify(receipt) === JSON.stringify(open)) continue
        this.kept.set(open.clientActionId, receipt)
        this.dependencies.changed()
      }
    })
  }

  clear(): void {
    this.kept.clear()
  }

  private async submit(request: AgentControlRequest): Promise<ControlReceipt> {
    const receipt = await this.obtainReceipt(request)
    if (!receipt || !isReceiptOf(receipt, request)) throw new Error('AGENT_RECEIPT_INVALID')
    this.kept.set(request.clientActionId, receipt)
    dropOldest(this.kept, maxKept)
    this.dependencies.changed()
    // Forced, as the interval may not have passed. It rereads the receipts that are still open;
    // `stopped` itself is not among them.
    if (receipt.status === 'stopped') await this.refresh(true)
    return receipt
  }

  private async obtainReceipt(request: AgentControlRequest): Promise<ControlReceipt | undefined> {
    try {
      return (await this.dependencies.rpc('agent/control', request)).receipt
    } catch (error) {
      // An RPC error is the runtime's own answer, so there is no receipt to look for.
      if (error instanceof RuntimeRpcError) throw error
      // Only the answer may be lost.
      const receipt = await this.read(request.clientActionId)
      // Without a receipt, nothing shows that the control arrived, so the caller gets the first
      // error.
      if (!receipt) throw error
      return receipt
    }
  }

  private async read(clientActionId: string): Promise<ControlReceipt | null> {
    const { rpc, rootThreadId } = this.dependencies
    return (await rpc('agent/control/read', { rootThreadId, clientActionId })).receipt
  }
}
