/*
 * Drives the membership page against the test services, from payment to invoice and from a used-up
 * quota to its refill. The first test reads the QR code off a screenshot, pays on the service's
 * own page, and then alternates between the app and that page while the invoice is sent back and
 * issued. The saved PDF is read back as text to see that the corrections reached it. The second
 * test has a task refused first, so that the same conversation can show that the card helped.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import jsQR from 'jsqr'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { lookAt } from '../support/journeys/journey.ts'
import { aMember, openMembershipPage, pressOnServicePage } from '../support/journeys/membership-journey.ts'
import { sendMessage, startTask } from '../support/journeys/task-journey.ts'
import { steps } from '../support/services.ts'

/**
 * Reads the code from the rendered window, so it must be visible and legible there. Finding none
 * gives the text 'no QR code' instead of an exception.
 */
async function scanQrCode(page: Page): Promise<string> {
  const picture = sharp(await page.screenshot({ animations: 'disabled' }))
  // jsQR expects four bytes per pixel, so an alpha channel is added in case the screenshot has
  // none.
  const { data, info } = await picture.ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return jsQR(new Uint8ClampedArray(data), info.width, info.height)?.data ?? 'no QR code'
}

/** The lines of a PDF whose texts are UTF-16 in hex. */
async function linesOf(path: string): Promise<string[]> {
  // Reading as latin1 turns each byte into one character, so the binary parts of the PDF cannot
  // upset the search. The pattern takes hex strings that stand before the text operators Tj and '.
  const texts = (await readFile(path, 'latin1')).matchAll(/<([0-9a-f]+)> (?:Tj|')/g)
  // The hex is big-endian while Node decodes little-endian, so each pair of bytes is swapped: 4f60
  // becomes 60 4f, which utf16le reads as 你 (U+4F60).
  return [...texts].map(([, hex = '']) => Buffer.from(hex, 'hex').swap16().toString('utf16le'))
}

test('a month is paid by its QR code, and its invoice is sent back, corrected, issued and saved', async () => {
  const journey = await aMember()
  const { page } = journey
  await openMembershipPage(journey)
  await lookAt(journey, 'usage')

  await journey.control('button', '购买一个月').click()
  await journey.control('img', '使用微信扫描此二维码支付会员订单').waitFor()
  // A trial click waits until the button could be pressed but does not press it.
  await journey.control('button', '查询支付结果').click({ trial: true })
  await lookAt(journey, 'checkout')
  await page.keyboard.press('Shift+Tab')
  expect(await page.locator(':focus').innerText()).toBe('查询支付结果')
  await pressOnServicePage(journey, await scanQrCode(page))
  await journey.control('heading', '支付成功').waitFor()
  await lookAt(journey, 'paid')
  await journey.control('button', '完成').click()
  await journey.control('article', 'Ultra').getByText('当前套餐').waitFor()
  await page.locator('.sidebar-user-entry').getByText('Ultra').waitFor()
  await page.getByText(/^后续已安排 1 份会员权益/).waitFor()

  await journey.control('button', '发票申请').click()
  await journey.control('combobox', '抬头类型').selectOption('企业')
  await journey.control('textbox', '发票抬头').fill('江城大学')
  // Sent without the taxpayer number on purpose, to bring up the alert.
  await journey.control('button', '提交申请').click()
  await page.getByRole('alert').getByText('请输入18位统一社会信用代码').waitFor()
  await lookAt(journey, 'invoice-form')
  // Typed in lower case; the printed invoice is expected to show 12100000MA01ABCD2X.
  await journey.control('textbox', '纳税人识别号').fill('12100000ma01abcd2x')
  await journey.control('textbox', '收票邮箱').fill('lin@example.org')
  await journey.control('button', '提交申请').click()
  await page.getByRole('status').getByText('发票申请已提交，状态为处理中。').waitFor()
  await lookAt(journey, 'invoice-requested')

  await pressOnServicePage(journey, '/developers/invoices/2/send-back')
  await journey.control('button', '刷新状态').click()
  await journey.control('button', '发票需修改').click()
  await journey.control('textbox', '发票抬头').fill('江城大学生命科学学院')
  await journey.control('button', '重新提交').click()
  await journey.control('button', '发票处理中').waitFor()

  await pressOnServicePage(journey, '/developers/invoices/2/issue')
  await journey.control('button', '刷新状态').click()
  // Index 1 is the second match, so one button with this name is not enough.
  await journey.control('button', '发票已开具').nth(1).waitFor()
  await journey.control('button', '发票申请').click()
  await lookAt(journey, 'invoice-issued')
  const path = join(journey.installation.folder, 'invoice.pdf')
  const proposed = await journey.saveAs(path, () => journey.control('button', '下载发票 PDF').click())
  expect(proposed).toMatch(/Virelo_invoice_[0-9a-f]{32}\.pdf$/)
  const printed = [
    '电子发票（样张）',
    '发票抬头：江城大学生命科学学院',
    '纳税人识别号：12100000MA01ABCD2X',
    '金额：499.00 元',
  ]
  // Polled because the file may still be incomplete. The PDF may hold further lines, and their
  // order does not matter.
  await expect.poll(() => linesOf(path)).toEqual(expect.arrayContaining(printed))
})

test('a task is refused for quota, and runs after a card has refilled it', async () => {
  const journey = await aMember()
  const { page, services } = journey
  const folder = join(journey.installation.folder, '小鼠体重')
  await mkdir(folder)
  // Has to come before the task starts, so that its first message meets the empty quota.
  services.office.quotas.useUp(services.trial.id, '5h')
  await startTask(journey, folder, '你好')
  await page.getByText('五小时额度已用完').first().waitFor()

  await openMembershipPage(journey)
  const quota = page.locator('.vrd-quota', { hasText: '五小时额度' })
  await quota.getByText('剩余 0%').waitFor()
  // Kept from before the refill, because the card must restore the amount without moving the reset
  // time.
  const resetTime = await quota.getByText('重置时间').innerText()
  await journey.control('button', '使用').first().click()
  await journey.control('dialog', '刷新卡使用确认').getByText('剩余 100%').waitFor()
  await lookAt(journey, 'card')
  await journey.control('button', '确认使用').click()
  await page.getByText('五小时额度已恢复，原重置时间保持不变。').waitFor()
  await quota.getByText('剩余 100%').waitFor()
  expect(await quota.getByText('重置时间').innerText()).toBe(resetTime)

  await page.locator('.sidebar').getByText('小鼠体重').click()
  await page.locator('.sidebar').getByText('你好').click()
  services.model.next([steps.say('额度够了。')])
  await sendMessage(journey, '再试一次')
  await page.getByText('额度够了。').waitFor()
})
