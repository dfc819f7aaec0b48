/*
 * Pins the order, wording and trimming of the invoice form's checks. Rows change fields of an
 * otherwise valid form, so a message can come only from the change; the row with both title and
 * email blank shows that the title is checked first.
 */
import { expect, test } from 'vitest'
import { findInvoiceProblem, invoiceFormOf, invoiceRequestBody } from './invoice-form.ts'

/**
 * The padding and the lower-case letters here must pass the checks, which trim first.
 */
const filled = {
  ...invoiceFormOf(undefined),
  title: ' 林晓 ',
  email: ' lin@example.org ',
  taxpayer_id: '12100000ma01abcd2x',
}
const enterprise = { title_type: 'enterprise' }

test.each([
  [{}, undefined],
  [enterprise, undefined],
  [{ title: ' ', email: '' }, '请输入个人姓名'],
  [{ ...enterprise, title: '' }, '请输入单位名称'],
  [{ ...enterprise, taxpayer_id: '12100000MA01ABCD2' }, '请输入18位统一社会信用代码'],
  [{ ...enterprise, taxpayer_id: '12100000MA01ABCD2-' }, '请输入18位统一社会信用代码'],
  [{ email: 'lin@example' }, '请输入有效的收票邮箱'],
  [{ email: 'lin x@example.org' }, '请输入有效的收票邮箱'],
  [{ invoice_type: 'vat_special' }, '增值税专用发票暂未开放'],
])('with %j the problem is %s', (change, problem) => {
  expect(findInvoiceProblem({ ...filled, ...change })).toBe(problem)
})

test("a person's request leaves out the taxpayer id that was typed before, and blanks are null", () => {
  expect(invoiceRequestBody({ ...filled, remark: ' ' })).toMatchObject({
    title: '林晓',
    taxpayer_id: null,
    phone: null,
    remark: null,
  })
})
