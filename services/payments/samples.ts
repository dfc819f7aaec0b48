/*
 * Gives an account a purchase history through Orders and Invoices instead of SQL of its own, with
 * times counted back from now.
 */
import type { Memberships } from '../membership/memberships.ts'
import { dayMs } from '../store/durations.ts'
import type { InvoiceDetails, Invoices } from './invoices.ts'
import type { Orders } from './orders.ts'

interface SampleDependencies {
  memberships: Memberships
  orders: Orders
  invoices: Invoices
  now(): number
}

/**
 * No route checks these details, so they keep the pairing themselves: a personal title has no
 * taxpayer id.
 */
const invoiceDetails: InvoiceDetails = {
  title_type: 'personal',
  title: '林晓',
  taxpayer_id: null,
  email: 'lin.xiao@example.org',
  phone: null,
  invoice_type: 'vat_normal',
  remark: null,
}

/** The account has bought its Pro: this month, and the one before, which has its invoice. */
export function addPaymentSamples({ memberships, orders, invoices, now }: SampleDependencies, accountId: number): void {
  memberships.setTier(accountId, null)
  // The older order goes in first, because lists sort by insertion and not by date.
  const earlier = orders.addPaid(accountId, 'pro', now() - 40 * dayMs)
  orders.addPaid(accountId, 'pro', now() - 8 * dayMs)
  // request returns the id that issue needs. Asked for 39 days ago and issued 36 days ago, the
  // invoice took three of its seven days.
  invoices.issue(invoices.request(earlier, invoiceDetails, now() - 39 * dayMs), now() - 36 * dayMs)
}
