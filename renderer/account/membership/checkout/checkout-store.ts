import { newId } from '../../../../lib/pure/clock.ts'
import { type CancelTimer, Store } from '../../../base/index.ts'
import type { MembershipStore } from '../membership-store.ts'
import { isFinalOrder, type MembershipOrder, type OrderList, orderSchema, ordersPath } from '../records.ts'
import { qrImageOf } from './qr-image.ts'

const pollIntervalMs = 3000

interface CheckoutState {
  /** The user's unpaid order. */
  pending?: MembershipOrder
  /** The order in the dialog. Until it is final it stays open, and is polled, behind a closed dialog. */
  open?: MembershipOrder
  visible: boolean
  /** A data URL; empty while there is none. */
  qrImage: string
}

export class CheckoutStore extends Store<CheckoutState> {
  /** By plan. A purchase that is tried again sends the same id, and gets the order that was already made. */
  private readonly operationIds = new Map<string, string>()
  private stopPolling?: CancelTimer
  private loadedOrders?: OrderList

  constructor(private readonly page: MembershipStore) {
    super({ visible: false, qrImage: '' })
  }

  protected override onStart(): void {
    this.endWithView(this.page.subscribe(() => this.followLoad(this.page.state.orders)))
  }

  purchase(planId: string): Promise<void> {
    return this.page.runPageAction(async () => {
      const { pending } = this.state
      if (pending?.plan_version_id === planId) return this.show(pending)
      if (pending) await this.closeQuietly(pending)
      this.show(await this.createOrder(planId))
      await this.page.loadMembership()
    })
  }

  /** Asks the service to look for the open order's payment, to go on creating it, or to close it. */
  ask(action: 'reconcile' | 'checkout' | 'close'): Promise<void> {
    return this.page.runPageAction(async () => {
      const { open } = this.state
      if (!open) return
      this.setOpen(await this.page.post(`${ordersPath}/${open.id}/${action}`, orderSchema))
      if (action !== 'checkout') await this.page.loadMembership()
    })
  }

  show(order: MembershipOrder): void {
    this.setOpen(order)
    this.set({ visible: true })
  }

  readonly closeCheckout = (): void => {
    const { open, pending } = this.state
    this.set({ visible: false })
    if (!open || !isFinalOrder(open)) return
    this.operationIds.clear()
    this.set({ open: undefined, qrImage: '' })
    // It may still be paid on the phone, and its polling ended when the other order was opened.
    if (pending) this.setOpen(pending)
  }

  private async createOrder(planId: string): Promise<MembershipOrder> {
    const keptId = this.operationIds.get(planId)
    const operation_id = keptId ?? newId()
    this.operationIds.set(planId, operation_id)
    const order = await this.page.post(ordersPath, orderSchema, { plan_version_id: planId, operation_id })
    if (!keptId || order.status !== 'closed') return order
    // That order was closed without our hearing of it, and the user wants one that can be paid.
    this.operationIds.delete(planId)
    return this.createOrder(planId)
  }

  private async closeQuietly({ id }: MembershipOrder): Promise<void> {
    try {
      this.note(await this.page.post(`${ordersPath}/${id}/close`, orderSchema))
    } catch {
      // An order that nobody pays closes by itself.
    }
  }

  private followLoad(orders: OrderList): void {
    if (orders === this.loadedOrders) return
    this.loadedOrders = orders
    this.set({ pending: orders.pending ?? undefined })
    const fresh = [...orders.items, orders.pending].find(order => order?.id === this.state.open?.id)
    if (fresh) this.setOpen(fresh)
  }

  /** A final order can be neither continued nor bought again under its operation id. */
  private note(order: MembershipOrder): void {
    const isFinal = isFinalOrder(order)
    if (isFinal) this.operationIds.delete(order.plan_version_id)
    if (order.id === this.state.pending?.id) this.set({ pending: isFinal ? undefined : order })
  }

  private setOpen(order: MembershipOrder): void {
    const before = this.state.open
    this.note(order)
    this.set({ open: order })
    if (order.code_url !== before?.code_url) this.drawQrCode(order.code_url)
    if (order.id === before?.id && order.status === before.status) return
    this.stopPolling?.()
    if (!isFinalOrder(order)) this.stopPolling = this.poll(order.id)
  }

  private drawQrCode(link: string): void {
    try {
      this.set({ qrImage: link && qrImageOf(link) })
    } catch {
      this.set({ qrImage: '' })
      this.page.showError('支付二维码生成失败，请重新打开订单。')
    }
  }

  private poll(orderId: string): CancelTimer {
    let isStopped = false
    let isWaiting = false
    const cancel = this.timers.every(pollIntervalMs, async () => {
      if (isWaiting) return
      isWaiting = true
      try {
        const order = await this.page.get(`${ordersPath}/${orderId}`, orderSchema)
        if (!isStopped) await this.takePolled(order)
      } catch {
        // The next poll asks again; a page that failed to reload has its own button.
      }
      isWaiting = false
    })
    return () => {
      isStopped = true
      cancel()
    }
  }

  private async takePolled(order: MembershipOrder): Promise<void> {
    this.setOpen(order)
    if (order.status !== 'paid') return
    this.operationIds.clear()
    await this.page.loadMembership()
  }
}
