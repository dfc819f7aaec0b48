/*
 * Shows a dialog for one order's invoice, in one of two forms. Without an invoice, or with one
 * that failed or was cancelled, it is an editable form whose changes and submission go to the
 * InvoiceStore; otherwise it lists the invoice's facts, with a download button once issued. Both
 * halves read busy and error from the same store, which the panel makes for itself.
 */
import { Fragment, type SubmitEvent } from 'react'
import { useOwnedStore, useStore } from '../../../base/index.ts'
import { Button, DialogDescription, DialogFooter, DialogHeader, DialogTitle, InlineError } from '../../../ui/index.ts'
import { formatFen, formatInvoiceTime, invoiceStatusLabels } from '../labels.ts'
import { PageDialog } from '../page-dialog.tsx'
import type { InvoiceRecord } from '../records.ts'
import { InvoiceFields } from './invoice-fields.tsx'
import { isCorrectable } from './invoice-form.ts'
import { type InvoiceDependencies, InvoiceStore } from './invoice-store.ts'
import './invoices.css'

export function InvoicePanel({ page, order, onClose }: InvoiceDependencies) {
  const store = useOwnedStore(() => new InvoiceStore({ page, order, onClose }))
  const { form, busy, error } = useStore(store)
  const { invoice } = order
  // Only null or undefined falls back to the price, so an amount of 0 shows as ¥0.00.
  const amount = formatFen(order.amount_fen ?? order.price_fen)
  const submitLabel = invoice ? '重新提交' : '提交申请'

  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    // The promise can be dropped because the store turns failures into its error state.
    void store.submitInvoiceRequest()
  }

  // In the form, noValidate leaves checking to findInvoiceProblem, so its messages appear instead
  // of the browser's.
  return (
    <PageDialog className="vrd-invoice-panel" closeLabel="关闭发票申请" onClose={onClose}>
      <DialogHeader>
        <DialogTitle>{titleFor(invoice)}</DialogTitle>
        <DialogDescription>{`订单 ${order.order_no} · ${amount} · 已支付于 ${formatInvoiceTime(order.paid_at)}`}</DialogDescription>
      </DialogHeader>
      {invoice && !isCorrectable(invoice) ? (
        <InvoiceStatus invoice={invoice} store={store} />
      ) : (
        <form noValidate onSubmit={submit}>
          <InvoiceFields amount={amount} form={form} onEdit={change => store.edit(change)} />
          {error && <InlineError>{error}</InlineError>}
          <DialogFooter>
            <Button onClick={onClose}>取消</Button>
            <Button type="submit" variant="primary" disabled={busy}>
              {busy ? '提交中…' : submitLabel}
            </Button>
          </DialogFooter>
        </form>
      )}
    </PageDialog>
  )
}

function titleFor(invoice: InvoiceRecord | null | undefined): string {
  if (!invoice) return '申请电子发票'
  return invoice.status === 'issued' ? '电子发票' : '修改发票申请'
}

function InvoiceStatus({ invoice, store }: { invoice: InvoiceRecord; store: InvoiceStore }) {
  const { busy, error } = useStore(store)
  const isIssued = invoice.status === 'issued'
  // Spreading false adds nothing, so the last two rows exist only for an issued invoice; the rows
  // appear in the order written here.
  const facts = {
    发票抬头: invoice.title,
    收票邮箱: invoice.email,
    提交时间: formatInvoiceTime(invoice.submitted_at),
    预计完成: formatInvoiceTime(invoice.sla_due_at),
    ...(isIssued && { 发票号码: invoice.invoice_number || '—', 开票日期: formatInvoiceTime(invoice.invoice_date) }),
  }
  // An unknown status is shown as it came. Even an issued invoice can't be downloaded until
  // can_download is true.
  return (
    <>
      <p className="vrd-invoice-status">
        <span className="vrd-badge" data-tone={isIssued ? 'success' : 'brand'}>
          {invoiceStatusLabels.get(invoice.status) ?? invoice.status}
        </span>
        <small>{invoice.processing_notice || '发票由财务人员人工处理，通常会在提交后 3–7 天内完成。'}</small>
      </p>
      <dl className="vrd-facts">
        {Object.entries(facts).map(([name, value]) => (
          <Fragment key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </Fragment>
        ))}
      </dl>
      {error && <InlineError>{error}</InlineError>}
      {isIssued && (
        <DialogFooter>
          <Button variant="primary" disabled={busy || !invoice.can_download} onClick={() => store.downloadInvoice()}>
            {busy ? '正在准备…' : '下载发票 PDF'}
          </Button>
        </DialogFooter>
      )}
    </>
  )
}
