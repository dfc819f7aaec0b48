/*
 * Serves the page where an order is paid, and builds the tables of orders to pay and invoices to
 * decide for the developers' page. The GET route draws the state of an order. The form routes hand
 * a button press to Orders or Invoices and then redirect, so the result is read afresh from the
 * store instead of being passed along.
 */
import * as v from 'valibot'
import { formButton, formRoute, seeOther } from '../developers/forms.ts'
import { type Html, html, section, table } from '../developers/html.ts'
import { pageReply } from '../developers/page-frame.ts'
import { type Route, route } from '../http/route.ts'
import { digitsIn, hexId } from '../http/schemas.ts'
import { plans } from '../membership/plans.ts'
import type { Invoices } from './invoices.ts'
import { type Order, type Orders, yuan } from './orders.ts'

interface PaymentPageDependencies {
  orders: Orders
  invoices: Invoices
}

/** The page behind an order's QR code, and the buttons of the finance staff. */
export function paymentPageRoutes({ orders, invoices }: PaymentPageDependencies): Route[] {
  const ofOrder = { params: v.object({ id: hexId }) }
  const ofInvoice = { params: v.object({ id: digitsIn(1) }) }
  return [
    route('GET /pay/:id', ofOrder, ({ params }) => pageReply('Pay for an order', paymentPage(orders.read(params.id)))),
    formRoute('/pay/:id', ofOrder, ({ params }) => {
      // An order that is closed or already charged is left alone, so a late or second press just
      // leads back to the page with its state.
      orders.pay(params.id)
      // After the redirect, a reload fetches the page and doesn't send the form again.
      return seeOther(`/pay/${params.id}`)
    }),
    formRoute('/developers/invoices/:id/issue', ofInvoice, ({ params }) => {
      invoices.issue(params.id)
      return seeOther('/developers')
    }),
    formRoute('/developers/invoices/:id/send-back', ofInvoice, ({ params }) => {
      invoices.sendBack(params.id)
      return seeOther('/developers')
    }),
  ]
}

export function paymentSections({ orders, invoices }: PaymentPageDependencies): Html {
  const payable = orders.listPayable().map(order => {
    const link = orders.paymentLink(order.id)
    return [summary(order), html`<a href="${link}">${link}</a>`]
  })
  // The longest waiting come first. Their orders are read without an account, because the staff
  // decide on those of different accounts.
  const waiting = invoices
    .listWaiting()
    .map(({ id, orderId, details }) => [
      details.title,
      summary(orders.read(orderId)),
      [
        formButton(`/developers/invoices/${id}/issue`, 'Issue'),
        formButton(`/developers/invoices/${id}/send-back`, 'Send back'),
      ],
    ])
  return html`
    ${section('Orders to pay', "A phone can't reach this computer, so here is where each QR code leads.", table(['Order', 'Link'], payable))}
    ${section('Invoice requests', 'You are the finance staff.', table(['Title', 'Order', 'Decision'], waiting))}`
}

function paymentPage(order: Order): Html {
  const note = 'No payment provider can be reached from here. This page stands in for one, and no money moves.'
  return section(summary(order), note, paymentState(order))
}

function paymentState({ id, status, chargedAt }: Order): Html {
  // The charge is tested before the status. When the notice was lost, the order is still pending
  // though its money is taken, and a Pay button would do nothing.
  if (chargedAt !== null) return html`<p role="status">Paid. You can go back to Virelo.</p>`
  // The message covers closed orders and those still creating, which have not reached the
  // provider.
  return status === 'pending' ? formButton(`/pay/${id}`, 'Pay') : html`<p role="status">This order can't be paid.</p>`
}

function summary({ tier, priceFen }: Order): string {
  // Prices are kept in fen, so 1990 shows as ¥19.90.
  return `${plans[tier].name}, one month, ¥${yuan(priceFen)}`
}
