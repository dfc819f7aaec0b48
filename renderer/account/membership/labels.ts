/*
 * Turns statuses, times and amounts in fen into the text that the membership page and its invoice
 * parts show.
 */
import { formatUtcMinute } from '../../../lib/pure/format-utc-minute.ts'

const orderStatusLabels = new Map([
  ['paid', '已支付'],
  ['closed', '已关闭'],
  ['creating', '创建中'],
  ['pending', '待支付'],
])

export const invoiceStatusLabels = new Map([
  ['processing', '处理中'],
  ['issued', '已开具'],
  ['failed', '需修改'],
  ['cancelled', '已取消'],
])

export function orderStatusLabel(status: string): string {
  return orderStatusLabels.get(status) ?? status
}

export function formatMembershipTime(time: string | null | undefined): string {
  return time ? formatUtcMinute(time, '--') : '首次使用时开始'
}

/** A time without a zone is local, as the finance staff write it. */
export function formatInvoiceTime(time: string | null | undefined): string {
  // A missing time becomes an empty string, which parses to NaN and so shows as the dash.
  const ms = Date.parse(time ?? '')
  return Number.isNaN(ms) ? '—' : new Date(ms).toLocaleString('zh-CN', { hourCycle: 'h23' })
}

export function yuanOf(fen: number): string {
  // 1990 fen becomes 19.90.
  return (fen / 100).toFixed(2)
}

export function formatFen(fen: number): string {
  return `¥${yuanOf(fen)}`
}
