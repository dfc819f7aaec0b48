/*
 * Lists the orders it is given in a collapsible section, with a button to view each and one for
 * its invoice. It holds no state: the rows hand the order back through onShow and onInvoice, and
 * the page decides what opens. While busy is true both buttons are disabled, and the invoice
 * button also needs isInvoiceable.
 */
import { Button, Icon } from '../../../ui/index.ts'
import { formatFen, formatMembershipTime, invoiceStatusLabels, orderStatusLabel } from '../labels.ts'
import { type InvoiceRecord, isInvoiceable, type MembershipOrder } from '../records.ts'
import './invoices.css'

interface OrderActions {
  busy: boolean
  onShow: (order: MembershipOrder) => void
  onInvoice: (order: MembershipOrder) => void
}

export function PaidOrders({ orders, ...actions }: OrderActions & { orders: MembershipOrder[] }) {
  return (
    <details className="vrd-section vrd-paid-orders" open>
      <summary>
        <Icon name="ChevronRight" size={14} />
        最近的会员订单{orders.length > 0 && `（${orders.length}）`}
      </summary>
      {orders.length === 0 && <p className="vrd-membership-empty">暂无会员订单。</p>}
      <ul>
        {orders.map(order => (
          <OrderRow key={order.id} order={order} {...actions} />
        ))}
      </ul>
    </details>
  )
}

function OrderRow({ order, busy, onShow, onInvoice }: OrderActions & { order: MembershipOrder }) {
  const { invoice } = order
  // The time shown is the first non-empty one of payment, creation and expiry. An unknown invoice
  // status makes the button read 发票状态.
  return (
    <li>
      <span className="vrd-order-price">{formatFen(order.price_fen)}</span>
      <span className="vrd-badge" data-tone="success">
        {orderStatusLabel(order.status)}
      </span>
      <small>{formatMembershipTime(order.paid_at || order.created_at || order.expires_at)}</small>
      {invoice && <small>{invoiceNote(invoice)}</small>}
      <div>
        <Button variant="ghost" size="sm" disabled={busy} onClick={() => onShow(order)}>
          查看订单
        </Button>
        <Button variant="ghost" size="sm" disabled={busy || !isInvoiceable(order)} onClick={() => onInvoice(order)}>
          {invoice ? `发票${invoiceStatusLabels.get(invoice.status) ?? '状态'}` : '开发票'}
        </Button>
      </div>
    </li>
  )
}

function invoiceNote({ status, invoice_number }: InvoiceRecord): string {
  // Number 123 on an issued invoice gives 发票：已开具 · 123; other statuses leave the number out even
  // when there is one.
  const number = status === 'issued' && invoice_number ? ` · ${invoice_number}` : ''
  return `发票：${invoiceStatusLabels.get(status) ?? status}${number}`
}
