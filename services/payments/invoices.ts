/*
 * Keeps invoice requests in the database and moves them between three states. A request is stored
 * as processing, a decision turns it into issued or failed, and a correction takes a failed one
 * back to processing. The updates test the state in their WHERE clause, so a row in another state
 * stays as it is. Reads parse the JSON of the details, and invoiceRecord shapes the result for
 * replies and for the PDF.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import { dayMs, isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Order } from './orders.ts'

export interface InvoiceDetails {
  title_type: 'personal' | 'enterprise'
  title: string
  taxpayer_id: string | null
  email: string
  phone: string | null
  invoice_type: 'vat_normal'
  remark: string | null
}

export interface Invoice {
  id: number
  orderId: string
  status: 'processing' | 'issued' | 'failed'
  /**
   * Starts at 1 and grows by one with a decision or a correction: requested 1, sent back 2,
   * corrected 3, issued 4.
   */
  revision: number
  details: InvoiceDetails
  submittedAt: number
  issuedAt: number | null
}

const dueAfterMs = 7 * dayMs
const selectInvoices = `
  SELECT id, order_id AS orderId, status, revision, details, submitted_at AS submittedAt, issued_at AS issuedAt
  FROM invoices`

export const invoiceTables = `
  CREATE TABLE invoices (
    id INTEGER PRIMARY KEY, order_id TEXT NOT NULL UNIQUE REFERENCES orders, status TEXT NOT NULL,
    revision INTEGER NOT NULL, details TEXT NOT NULL, submitted_at INTEGER NOT NULL, issued_at INTEGER)`

/** One invoice for each paid order. The finance staff issue it, or send it back to be corrected. */
export class Invoices {
  constructor(private readonly dependencies: RecordDependencies) {}

  request(order: Order, details: InvoiceDetails, at = this.dependencies.now()): number {
    if (order.status !== 'paid') throw new HttpRefusal(409, 'ORDER_NOT_PAID', '订单尚未支付，不能申请发票。')
    // A failed invoice counts too, and goes through correct instead. Without this check the UNIQUE
    // order_id would still stop the insert, but not with this refusal.
    if (this.findForOrder(order.id)) {
      throw new HttpRefusal(409, 'INVOICE_ALREADY_REQUESTED', '该订单已申请过发票，请刷新状态后查看。')
    }
    // The values follow the column order of the table. The NULL id makes SQLite choose one, which
    // the caller gets back.
    const sql = "INSERT INTO invoices VALUES (NULL, ?, 'processing', 1, ?, ?, NULL)"
    return this.dependencies.database.insert(sql, order.id, JSON.stringify(details), at)
  }

  correct(order: Order, details: InvoiceDetails, expectedRevision: number): void {
    const { database, now } = this.dependencies
    // State and revision are tested in the statement that writes, so of two corrections made at
    // the same revision the second changes no row and is refused. The new submitted_at puts the
    // request at the end of the waiting list and restarts its seven days.
    const isCorrected = database.run(
      `UPDATE invoices SET status = 'processing', revision = revision + 1, details = ?, submitted_at = ?
       WHERE order_id = ? AND status = 'failed' AND revision = ?`,
      JSON.stringify(details),
      now(),
      order.id,
      expectedRevision,
    )
    if (!isCorrected) throw new HttpRefusal(409, 'INVOICE_REVISION_CONFLICT', '发票申请已变化，请刷新状态后重试。')
  }

  issue(id: number, at = this.dependencies.now()): void {
    this.decide(id, 'issued', at)
  }

  sendBack(id: number): void {
    this.decide(id, 'failed', null)
  }

  findIssued(id: number): Invoice | undefined {
    return this.select("id = ? AND status = 'issued'", id)[0]
  }

  findForOrder(orderId: string): Invoice | undefined {
    return this.select('order_id = ?', orderId)[0]
  }

  listWaiting(): Invoice[] {
    return this.select("status = 'processing' ORDER BY submitted_at")
  }

  private decide(id: number, status: Invoice['status'], issuedAt: number | null): void {
    // A second decision finds no processing row and changes nothing, without an error.
    const sql = `
      UPDATE invoices SET status = ?, issued_at = ?, revision = revision + 1 WHERE id = ? AND status = 'processing'`
    this.dependencies.database.run(sql, status, issuedAt, id)
  }

  /**
   * The condition becomes part of the SQL as it stands, so callers write it as fixed text and pass
   * values through the placeholders.
   */
  private select(condition: string, ...values: (string | number)[]): Invoice[] {
    return this.dependencies.database
      .all<Omit<Invoice, 'details'> & { details: string }>(`${selectInvoices} WHERE ${condition}`, ...values)
      .map(row => ({ ...row, details: JSON.parse(row.details) }))
  }
}

export function invoiceRecord({ id, status, revision, details, submittedAt, issuedAt }: Invoice) {
  const invoice_date = issuedAt === null ? null : isoTime(issuedAt)
  // The number is null until the invoice is issued. From the date, slice(2, 10) keeps YY-MM-DD,
  // the dashes go, and id 7 adds 00007, eleven digits together. An id above 99999 makes it longer,
  // since padStart doesn't cut.
  return {
    id,
    status,
    revision,
    ...details,
    submitted_at: isoTime(submittedAt),
    sla_due_at: isoTime(submittedAt + dueAfterMs),
    invoice_number: invoice_date && invoice_date.slice(2, 10).replaceAll('-', '') + String(id).padStart(5, '0'),
    invoice_date,
    can_download: status === 'issued',
  }
}
