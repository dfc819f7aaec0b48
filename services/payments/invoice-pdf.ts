/*
 * Draws an invoice as a one-page PDF by writing the page's text operators itself. invoicePdf takes
 * the number and date from invoiceRecord and the plan and price from the order, wraps the title,
 * turns the lines into hex strings and hands the text block with its font to drawnPagePdf.
 */
import { plans } from '../membership/plans.ts'
import { drawnPagePdf } from '../pdf/one-page-pdf.ts'
import { type Invoice, invoiceRecord } from './invoices.ts'
import { type Order, yuan } from './orders.ts'

/**
 * At 12 points a full-width character is 12 wide, so 38 of them take 456 points from the left edge
 * at 72.
 */
const charactersInLine = 38

/** One of the fonts that every reader has or replaces, so none is embedded. Its Latin letters are half as wide. */
const chineseFont = `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [
  << /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /W [1 95 500]
  /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>
  /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 >> >> ] >>`

export function invoicePdf(invoice: Invoice, order: Order): Buffer {
  const { title, taxpayer_id, invoice_number, invoice_date } = invoiceRecord(invoice)
  const lines = [
    '本地服务生成的样张，不是有效发票，不能用于报销。',
    '',
    `发票号码：${invoice_number}`,
    `开票日期：${invoice_date?.slice(0, 10)}`,
    ...wrapped(`发票抬头：${title}`),
    ...(taxpayer_id ? [`纳税人识别号：${taxpayer_id}`] : []),
    `项目：Virelo ${plans[order.tier].name} 会员 1 个月`,
    `金额：${yuan(order.priceFen)} 元`,
    `订单号：${order.orderNo}`,
  ]
  const heading = `/F1 22 Tf 72 750 Td ${hexText('电子发票（样张）')} Tj`
  const body = lines.map(line => `${hexText(line)} '`).join(' ')
  // From the heading at 750, T* steps down 24 to 726 and the first ' another 24 to 702, which
  // leaves a gap under the heading.
  return drawnPagePdf(`BT ${heading} /F1 12 Tf 24 TL T* ${body} ET`, chineseFont)
}

function wrapped(text: string): string[] {
  // The u flag keeps a surrogate pair whole. The dot doesn't match line breaks, so they end a line
  // and are dropped.
  return text.match(new RegExp(`.{1,${charactersInLine}}`, 'gu')) ?? []
}

/** The encoding ends with the basic plane. */
function hexText(text: string): string {
  const encodable = text.replaceAll(/[\u{10000}-\u{10ffff}]/gu, '?')
  // Buffer writes the low byte first and the font's encoding reads the high byte first, hence the
  // swap: A becomes 0041.
  return `<${Buffer.from(encodable, 'utf16le').swap16().toString('hex')}>`
}
