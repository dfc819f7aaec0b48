/*
 * Describes the service's answers about plans, subscriptions, usage, cards, orders and invoices,
 * and derives the page's types from the same schemas. Parsing fills in defaults for many missing
 * or null fields, so that views need fewer checks. A few helpers then answer questions about
 * parsed records, such as which tier is in force.
 */
import * as v from 'valibot'
import { finiteNumber } from '../service-answer.ts'

/**
 * Null and undefined both pass through unchanged, so readers must expect either.
 */
const time = v.nullish(v.string())
const text = v.nullish(v.string(), '')
/**
 * An unknown kind reads as a week instead of failing the whole answer.
 */
const kind = v.fallback(v.picklist(['5h', 'week']), 'week')

/**
 * A missing storage size stays null, which the card words differently from a size of 0. A plan
 * that doesn't say whether it can be bought counts as not purchasable.
 */
const plan = v.object({
  id: v.string(),
  display_name: v.string(),
  price_fen: finiteNumber,
  cloud_storage_bytes: v.nullish(finiteNumber, null),
  tier_rank: finiteNumber,
  purchasable: v.nullish(v.boolean(), false),
})

export const subscriptionSchema = v.object({
  active: v.nullish(
    v.object({ plan_version_id: v.nullish(v.string()), tier_rank: v.nullish(finiteNumber), ends_at: time }),
  ),
  scheduled: v.array(v.object({ starts_at: time })),
  welcome_offer: v.nullish(v.object({ status: text })),
})

const usageWindow = v.object({ limit: finiteNumber, used: finiteNumber, reset_at: time })
const card = v.object({ id: v.string(), kind, status: v.string(), expires_at: time })

/**
 * Valibot's object drops keys it doesn't list, so the revision has to be named here to reach the
 * redemption, though its type is left open.
 */
export const cardPreviewSchema = v.object({
  card_id: v.string(),
  kind,
  /** Sent back as it came. */
  revision: v.optional(v.unknown()),
  can_redeem: v.optional(v.unknown()),
  message: text,
  remaining_after: v.nullish(finiteNumber, null),
  advance_repayment: v.nullish(finiteNumber, 0),
  cloud_pending_after_refresh: v.nullish(finiteNumber, 0),
  reset_at: time,
})

const invoice = v.object({
  id: v.nullish(finiteNumber),
  status: v.string(),
  revision: v.optional(v.unknown()),
  title_type: text,
  title: text,
  taxpayer_id: text,
  email: text,
  phone: text,
  invoice_type: text,
  remark: text,
  processing_notice: text,
  submitted_at: time,
  sla_due_at: time,
  invoice_number: text,
  invoice_date: time,
  can_download: v.nullish(v.boolean(), false),
})

export const orderSchema = v.object({
  id: v.string(),
  status: v.string(),
  plan_version_id: v.string(),
  price_fen: finiteNumber,
  code_url: text,
  expires_at: time,
  created_at: time,
  paid_at: time,
  order_no: text,
  amount_fen: v.nullish(finiteNumber),
  can_apply_invoice: v.nullish(v.boolean(), false),
  invoice: v.nullish(invoice),
})

export const planListSchema = v.object({ items: v.array(plan) })
export const cardListSchema = v.object({ items: v.array(card) })
/**
 * The pending order has its own field and need not be among the items.
 */
export const orderListSchema = v.object({ items: v.array(orderSchema), pending: v.nullish(orderSchema) })
export const usageSchema = v.object({
  windows: v.object({ '5h': v.nullish(usageWindow), week: v.nullish(usageWindow) }),
})

export type SubscriptionPlan = v.InferOutput<typeof plan>
export type CurrentSubscription = v.InferOutput<typeof subscriptionSchema>
export type UsageWindow = v.InferOutput<typeof usageWindow>
export type UsageWindows = v.InferOutput<typeof usageSchema>['windows']
export type RefreshCard = v.InferOutput<typeof card>
/**
 * The request id is not in the answer; the card store adds it to each preview.
 */
export type RefreshCardPreview = v.InferOutput<typeof cardPreviewSchema> & { request_id: string }
export type InvoiceRecord = v.InferOutput<typeof invoice>
export type MembershipOrder = v.InferOutput<typeof orderSchema>
export type OrderList = v.InferOutput<typeof orderListSchema>

export const ordersPath = '/v1/subscriptions/payments/orders'

/**
 * A status not known here counts as unfinished, as do "creating" and "pending".
 */
export function isFinalOrder({ status }: MembershipOrder): boolean {
  return status === 'paid' || status === 'closed'
}

/**
 * An order that already has an invoice stays included even when no new one can be applied for.
 */
export function isInvoiceable(order: MembershipOrder): boolean {
  return order.can_apply_invoice || Boolean(order.invoice)
}

/**
 * The membership's own rank wins, then that of the plan with the same version id. An active plan
 * "a" without a rank takes the 1 of plan "a" in the list. With no membership or no match the
 * result is 0, below any plan of positive rank.
 */
export function currentTierRank({ active }: CurrentSubscription, plans: SubscriptionPlan[]): number {
  return active?.tier_rank ?? plans.find(({ id }) => id === active?.plan_version_id)?.tier_rank ?? 0
}
