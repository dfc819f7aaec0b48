/*
 * Drives the membership page in a headless browser against a fake desktop whose service answers
 * are keyed by path. A helper fills in default answers, opens the page through the account menu
 * and returns the fake with it. The tests then replace entries in the fake's service between
 * clicks, so each later load or action meets the new answer. They follow an unfinished order, a
 * refresh card and a failed load, and check where the keyboard focus ends up.
 */
import { expect, test } from 'vitest'
import { chooseFromAccountMenu } from '../../../tests/support/person.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { StandingDesktop, signedIn } from '../../shell/desktop.fixture.ts'

const show = headlessWindows()

const plans = [
  { id: 'a', display_name: 'A', price_fen: 100, cloud_storage_bytes: 2 ** 30, tier_rank: 1, purchasable: true },
  { id: 'b', display_name: 'B', price_fen: 250, cloud_storage_bytes: null, tier_rank: 2, purchasable: false },
]

/** Shows what the local services never send. */
async function aMembershipPage(answers: Record<string, unknown>) {
  const fake = new StandingDesktop()
  // The answers given by a test come last and replace a whole entry, not parts of it: a test that
  // passes '/current' loses the default welcome offer.
  Object.assign(fake.service, {
    '/plans': { items: plans },
    '/current': { scheduled: [], welcome_offer: { status: 'pending' } },
    '/cards': { items: [{ id: 'c', kind: 'week', status: 'available', expires_at: '2030-01-01T00:00:00' }] },
    '/orders': { items: [] },
    ...answers,
  })
  const page = await show(fake)
  await chooseFromAccountMenu(page, '订阅与账单')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  return { fake, page, button }
}

test('without a membership, an order that is being created is resumed, and is gone with its account', async () => {
  const order = { id: 'o', status: 'creating', plan_version_id: 'a', price_fen: 100 }
  const resumed = { ...order, status: 'pending', code_url: 'https://example.org/pay' }
  const { fake, page, button } = await aMembershipPage({
    '/orders': { items: [], pending: order },
    '/checkout': resumed,
  })
  await page.getByText('新用户一个月会员已登记，等待套餐开放。').waitFor()
  // Plan B covers three cases at once: 250 fen reads ¥2.50, a null storage size reads as still
  // being configured, and a plan that is not purchasable keeps its button under another label.
  expect(await page.getByRole('article', { name: 'B' }).innerText()).toMatch(/¥2\.50 \/ 月\s+权益配置中\s+尚未开放/)

  await button('继续支付').click()
  await page.getByText('二维码正在生成…').waitFor()
  await page.screenshot({ path: 'out/tour/membership/creating.png', animations: 'disabled' })
  await button('恢复支付').click()
  await page.getByRole('img', { name: '二维码' }).waitFor()
  await page.locator('[data-slot="dialog-close"]:focus').waitFor()

  // The pending order is taken away before the account changes, so what the new account loads has
  // none, and the button reads as a purchase again.
  fake.service['/orders'] = { items: [] }
  fake.changeAccount(signedIn(2))
  await button('购买一个月').waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('a card that first repays an advance shows less than a full quota, and a refused one only its reason', async () => {
  // With a limit of 100, 58 remaining gives 58%, and 42,000,000 units at 100,000,000 to the yuan
  // give 0.42. The usage of 99.5 leaves half a percent, which is worded as less than 1.
  const preview = { card_id: 'c', kind: 'week', remaining_after: 58, advance_repayment: 42_000_000 }
  const { fake, page, button } = await aMembershipPage({
    '/current': { active: { plan_version_id: 'a' }, scheduled: [] },
    '/limits': { windows: { week: { limit: 100, used: 99.5 } } },
    '/preview': preview,
  })
  await page.getByRole('article', { name: 'A' }).getByText('长期有效').waitFor()
  await button('使用').click()
  const dialog = page.getByRole('dialog', { name: '刷新卡使用确认' })
  expect(await dialog.innerText()).toMatch(
    /当前\s+剩余 小于 1%\s+使用后\s+剩余 58%\s+本次刷新先抵扣云电脑预支 0\.42 元/,
  )

  fake.service['/preview'] = { ...preview, can_redeem: false }
  await button('重新查看').click()
  await dialog.getByText('暂时无法使用，请稍后重新查看。').waitFor()
  expect(await button('确认使用').count()).toBe(0)
  // Playwright clicks the middle of an element by default; the offset moves the click near the
  // mask's top left corner.
  await button('关闭刷新卡弹窗').click({ position: { x: 20, y: 20 } })
  await dialog.waitFor({ state: 'detached' })
  // This is evaluated once, without retries, so the dialog must be gone first.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('使用')
})

test('a load that fails again leaves the keyboard’s focus on its retry, and one that succeeds leaves it nearby', async () => {
  const { fake, page, button } = await aMembershipPage({ '/current': undefined })
  const focused = page.locator(':focus')
  await button('重试').press('Enter')
  // The list is empty while nothing has the focus, so polling bridges the time until the button
  // regains it.
  await expect.poll(() => focused.allInnerTexts()).toEqual(['重试'])

  fake.service['/current'] = { scheduled: [] }
  await focused.press('Enter')
  await button('购买一个月').waitFor()
  await expect.poll(() => focused.allInnerTexts()).toEqual(['发票申请'])
})
