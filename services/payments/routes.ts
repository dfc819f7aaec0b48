/*
 * Defines the JSON API for buying a plan and for requesting, correcting and downloading invoices.
 * Requests need a signed-in caller, and orders are looked up with that caller's account before
 * something is done to them. Orders and Invoices hold the rules of state and throw the refusals,
 * while the routes check the shape of the input and build replies. Order replies are read again
 * after an action, so they show the state it left behind.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { NoteEffect } from '../effects.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { content, json } from '../http/reply.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { digitsIn, hexId, integerIn, matching, textUpTo, uuid } from '../http/schemas.ts'
import { findTierByPlanId, plans } from '../membership/plans.ts'
import { isoTime } from '../store/durations.ts'
import { invoicePdf } from './invoice-pdf.ts'
import { type Invoices, invoiceRecord } from './invoices.ts'
import type { Order, Orders } from './orders.ts'

const ordersPath = '/api/v1/subscriptions/payments/orders'

/**
 * Shared by request and correction, so both accept the same fields. The keys are stored as they
 * are and come back unchanged in invoice records.
 */
const invoiceDetails = {
  title_type: v.picklist(['personal', 'enterprise']),
  title: textUpTo(200),
  taxpayer_id: v.nullable(matching(/^[0-9A-Z]{18}$/)),
  email: v.pipe(textUpTo(254), v.regex(/^[^\s@]+@[^\s@]+\.[^\s@]+$/)),
  phone: v.nullable(textUpTo(32)),
  invoice_type: v.literal('vat_normal'),
  remark: v.nullable(textUpTo(1000)),
}

interface PaymentRouteDependencies {
  sessions: Sessions
  orders: Orders
  invoices: Invoices
  noteEffect: NoteEffect
}

export function paymentRoutes(dependencies: PaymentRouteDependencies): Route[] {
  return [...orderRoutes(dependencies), ...invoiceRoutes(dependencies)]
}

function orderRoutes(dependencies: PaymentRouteDependencies): Route[] {
  const { sessions, orders } = dependencies
  const signedIn = { caller: sessions.required, traced: true }
  const ofOrder = { ...signedIn, params: v.object({ id: hexId }) }
  // strictObject refuses unknown keys.
  const purchase = v.strictObject({ plan_version_id: hexId, operation_id: uuid })
  // Reading with the account turns an order of someone else into a 404.
  const reply = (id: string, accountId: number) => json(orderRecord(dependencies, orders.read(id, accountId)))
  return [
    route(`GET ${ordersPath}`, signedIn, ({ caller }) => {
      const items = orders.listRecent(caller.accountId).map(order => orderRecord(dependencies, order))
      // The list is newest first and has no closed orders, so the first unpaid one is the newest
      // that is creating or pending.
      return json({ items, pending: items.find(({ status }) => status !== 'paid') ?? null })
    }),

    writingRoute(
      `POST ${ordersPath}`,
      { ...signedIn, body: purchase },
      ({ caller: { accountId }, body }) => {
        const tier = findTierByPlanId(body.plan_version_id)
        if (!tier) throw new HttpRefusal(404, 'PLAN_NOT_FOUND', '该套餐已下架，请刷新后重新选择。')
        // create has already tried the checkout, so the reply carries a payment link unless the
        // provider is down.
        return reply(orders.create(accountId, tier), accountId)
      },
      {
        conflictCode: 'ORDER_OPERATION_CONFLICT',
        // The id comes from the first reply, but the order is read again, so a client that repeats
        // its purchase after paying sees it paid.
        onRepeat: ({ caller }, first) => reply(JSON.parse(first.body.toString()).id, caller.accountId),
      },
    ),

    route(`GET ${ordersPath}/:id`, ofOrder, ({ caller, params }) => reply(params.id, caller.accountId)),

    ...(['reconcile', 'checkout', 'close'] as const).map(action =>
      writingRoute(`POST ${ordersPath}/:id/${action}`, ofOrder, ({ caller, params }) => {
        // The actions take an id alone, so the read before them is what checks the owner. It also
        // ends overdue orders, so checkout can't revive an expired one.
        orders[action](orders.read(params.id, caller.accountId).id)
        return reply(params.id, caller.accountId)
      }),
    ),
  ]
}

function invoiceRoutes({ sessions, orders, invoices, noteEffect }: PaymentRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  const ofOrder = { ...signedIn, params: v.object({ no: hexId }), headers: v.object({ 'idempotency-key': uuid }) }
  const request = { ...ofOrder, body: v.strictObject(invoiceDetails) }
  // Revisions start at 1, hence the lower bound.
  const correction = { ...ofOrder, body: v.strictObject({ ...invoiceDetails, expected_revision: integerIn(1) }) }
  const download = { ...signedIn, params: v.object({ id: digitsIn(1) }) }
  return [
    writingRoute('POST /api/v1/payments/orders/:no/invoice', request, ({ caller: { accountId }, params, body }) => {
      // Runs before the order is looked up, so a wrong pairing is refused whatever the order's
      // state.
      requireTaxpayerId(body)
      invoices.request(orders.readByNumber(params.no, accountId), body)
      // A refusal throws before this line, so the effect is noted for a stored request.
      noteEffect({ name: 'invoice.requested', accountId })
      return json({ status: 'processing' })
    }),

    writingRoute('PATCH /api/v1/payments/orders/:no/invoice', correction, ({ caller: { accountId }, params, body }) => {
      // The revision is taken out, or it would be stored with the details and show up in later
      // invoice records.
      const { expected_revision, ...details } = body
      requireTaxpayerId(details)
      invoices.correct(orders.readByNumber(params.no, accountId), details, expected_revision)
      noteEffect({ name: 'invoice.corrected', accountId })
      return json({ status: 'processing' })
    }),

    route('GET /api/v1/payments/invoices/:id/download', download, ({ caller, params }) => {
      const invoice = invoices.findIssued(params.id)
      // Read without an account on purpose: with one, a foreign order would be refused as
      // ORDER_NOT_FOUND, which differs from the answer for an invoice that isn't there.
      const order = invoice && orders.read(invoice.orderId)
      // An unknown invoice, one not yet issued and one of another account get the same refusal.
      if (!invoice || order?.accountId !== caller.accountId) {
        throw new HttpRefusal(404, 'INVOICE_NOT_FOUND', '未找到已开具的发票。')
      }
      return content('application/pdf', invoicePdf(invoice, order))
    }),
  ]
}

function requireTaxpayerId({ title_type, taxpayer_id }: { title_type: string; taxpayer_id: string | null }): void {
  // Both sides must agree: an enterprise with an id passes (true, true), a person without one
  // passes (false, false), and a person with an id is refused. The schema checks fields one at a
  // time and can't tell.
  if ((title_type === 'enterprise') === (taxpayer_id !== null)) return
  throw new HttpRefusal(422, 'REQUEST_INVALID', 'body.taxpayer_id is given for an enterprise, and only for one')
}

function orderRecord({ orders, invoices }: PaymentRouteDependencies, order: Order) {
  const { id, status, priceFen, chargedAt } = order
  const invoice = invoices.findForOrder(id)
  // Spreading false adds nothing, so the link, the payment and the invoice are absent, not null,
  // when they don't apply. A failed invoice still makes can_apply_invoice false, because it is
  // corrected and not requested anew.
  return {
    id,
    order_no: order.orderNo,
    status,
    plan_version_id: plans[order.tier].id,
    price_fen: priceFen,
    created_at: isoTime(order.createdAt),
    expires_at: isoTime(order.expiresAt),
    can_apply_invoice: status === 'paid' && !invoice,
    ...(status === 'pending' && { code_url: orders.paymentLink(id) }),
    ...(status === 'paid' && chargedAt !== null && { paid_at: isoTime(chargedAt), amount_fen: priceFen }),
    ...(invoice && { invoice: invoiceRecord(invoice) }),
  }
}
