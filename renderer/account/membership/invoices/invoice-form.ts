/*
 * Turns an order's invoice into editable form values, checks them and shapes them into a request
 * body. Checks and body trim alike, so what was accepted is what gets sent.
 */
import type { InvoiceRecord } from '../records.ts'

export interface InvoiceForm {
  title_type: string
  title: string
  taxpayer_id: string
  email: string
  phone: string
  invoice_type: string
  remark: string
}

const emptyInvoiceForm: InvoiceForm = {
  title_type: 'personal',
  title: '',
  taxpayer_id: '',
  email: '',
  phone: '',
  invoice_type: 'vat_normal',
  remark: '',
}

export function invoiceFormOf(invoice: InvoiceRecord | null | undefined): InvoiceForm {
  // The same object is returned each time, so callers must copy it to change it, as the store's
  // edit does.
  if (!invoice) return emptyInvoiceForm
  const { title, taxpayer_id, email, phone, remark } = invoice
  // Any other value falls back to personal here, and to the normal type below.
  const title_type = invoice.title_type === 'enterprise' ? 'enterprise' : 'personal'
  const invoice_type = invoice.invoice_type === 'vat_special' ? 'vat_special' : 'vat_normal'
  return { title_type, title, taxpayer_id, email, phone, invoice_type, remark }
}

export function isCorrectable({ status }: InvoiceRecord): boolean {
  return status === 'failed' || status === 'cancelled'
}

/** The first thing that keeps the form from being sent. */
export function findInvoiceProblem(form: InvoiceForm): string | undefined {
  const isEnterprise = form.title_type === 'enterprise'
  if (!form.title.trim()) return isEnterprise ? '请输入单位名称' : '请输入个人姓名'
  // Length and alphabet are tested after trimming: 12100000MA01ABCD2 has 17 characters and is
  // refused.
  if (isEnterprise && !/^[0-9A-Za-z]{18}$/.test(form.taxpayer_id.trim())) return '请输入18位统一社会信用代码'
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(form.email.trim())) return '请输入有效的收票邮箱'
  // A loaded vat_special invoice stays blocked until its type is changed.
  return form.invoice_type === 'vat_normal' ? undefined : '增值税专用发票暂未开放'
}

export function invoiceRequestBody(form: InvoiceForm) {
  return {
    title_type: form.title_type,
    title: form.title.trim(),
    taxpayer_id: form.title_type === 'enterprise' ? form.taxpayer_id.trim().toUpperCase() : null,
    email: form.email.trim(),
    phone: form.phone.trim() || null,
    invoice_type: form.invoice_type,
    remark: form.remark.trim() || null,
  }
}
