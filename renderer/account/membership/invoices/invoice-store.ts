/*
 * Keeps what is typed for one order's invoice, submits it and downloads the finished PDF. Both
 * network actions pass through whileBusy, which lets one run at a time and puts a failure into the
 * error field that the panel shows. A submission is checked first, then sent, and only a
 * successful answer closes the panel and reloads the membership page.
 */
import * as v from 'valibot'
import { newId } from '../../../../lib/pure/clock.ts'
import { failureText } from '../../../../lib/pure/text/message-of.ts'
import { DesktopRequestClient, offerDownload, Store } from '../../../base/index.ts'
import { checkedAnswer } from '../../service-answer.ts'
import type { MembershipStore } from '../membership-store.ts'
import type { MembershipOrder } from '../records.ts'
import {
  findInvoiceProblem,
  type InvoiceForm,
  invoiceFormOf,
  invoiceRequestBody,
  isCorrectable,
} from './invoice-form.ts'

export interface InvoiceDependencies {
  page: MembershipStore
  order: MembershipOrder
  onClose: () => void
}

interface InvoiceState {
  form: InvoiceForm
  busy: boolean
  error?: string
}

/** The invoice of one paid order. It is busy by itself, not with the page. */
export class InvoiceStore extends Store<InvoiceState> {
  constructor(private readonly dependencies: InvoiceDependencies) {
    super({ form: invoiceFormOf(dependencies.order.invoice), busy: false })
  }

  edit(change: Partial<InvoiceForm>): void {
    this.set({ form: { ...this.state.form, ...change } })
  }

  async submitInvoiceRequest(): Promise<void> {
    const { page, onClose } = this.dependencies
    const problem = findInvoiceProblem(this.state.form)
    // A form problem ends here, before busy is set or anything is sent.
    if (problem) return this.set({ error: problem })
    await this.whileBusy(async () => {
      await checkedAnswer(v.unknown(), this.send())
      // The panel of another order may be open by now.
      if (!this.ended) onClose()
      // Unlike refresh, reload isn't dropped while the page is busy. It reports its own failure on
      // the page, so a failed reload doesn't read as a failed submission.
      await page.reload()
      page.showInfo('发票申请已提交，状态为处理中。')
    })
  }

  async downloadInvoice(): Promise<void> {
    const { page, order } = this.dependencies
    const id = order.invoice?.id
    if (!id) return
    await this.whileBusy(async () => {
      const options = { revision: page.revision, responseType: 'blob' } as const
      const pdf = await DesktopRequestClient.get(`/v1/payments/invoices/${id}/download`, options)
      offerDownload(pdf, `Virelo_invoice_${order.order_no}.pdf`)
    })
  }

  private send(): Promise<unknown> {
    const { page, order } = this.dependencies
    const path = `/v1/payments/orders/${encodeURIComponent(order.order_no)}/invoice`
    const body = invoiceRequestBody(this.state.form)
    const options = { revision: page.revision, headers: { 'Idempotency-Key': newId() } }
    // A correctable invoice is patched with the revision that came with the order; anything else
    // is posted as a new request.
    return order.invoice && isCorrectable(order.invoice)
      ? DesktopRequestClient.patch(path, { ...body, expected_revision: order.invoice.revision }, options)
      : DesktopRequestClient.post(path, body, options)
  }

  private async whileBusy(work: () => Promise<void>): Promise<void> {
    // No await lies between this check and setting busy, so two quick clicks can't both get
    // through.
    if (this.state.busy) return
    this.set({ busy: true, error: undefined })
    try {
      await work()
    } catch (error) {
      this.set({ error: failureText(error, '申请未完成，请稍后重试。') })
    } finally {
      this.set({ busy: false })
    }
  }
}
