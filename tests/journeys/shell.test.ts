/*
 * Walks through the signed-in window as a user would, checking that moving about leaves no trace
 * in the address and that rail settings survive a restart. Both tests start a journey, sign in on
 * the trial account and wait for visible signs of each step before running the accessibility
 * check.
 */
import { expect, test } from 'vitest'
import { startJourney } from '../support/journeys/journey.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

test('the rail leads from page to page without the address ever changing', async () => {
  const journey = await startJourney()
  const { page } = journey
  // The history length is compared along with the URL, since a page pushed under the same URL
  // would change only the length.
  const address = () => page.evaluate(() => [location.href, history.length])
  const atFirst = await address()
  await signIn(page, journey.services.trial)
  await page.locator('.sidebar-user-entry img').waitFor()
  await journey.picture('home')

  for (const name of ['云盘', '计划', '新建任务', '协作']) {
    await page.getByRole('button', { name }).click()
    // Waiting for the current mark keeps the accessibility check from running on the page just
    // left.
    await page.locator('.sidebar [aria-current=page]', { hasText: name }).waitFor()
    expect(await accessibilityProblems(page)).toEqual([])
  }

  await page.locator('.sidebar-user-entry').click()
  await page.getByRole('menu').getByText('额度剩余').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('account-menu')

  await journey.control('menuitem', '订阅与账单').click()
  await journey.control('heading', '会员与用量').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
  expect(await address()).toEqual(atFirst)
})

test('the language and the collapsed rail outlast a restart, and settings stay Chinese', async () => {
  const journey = await startJourney()
  await signIn(journey.page, journey.services.trial)
  await chooseFromAccountMenu(journey.page, '语言')
  await chooseFromAccountMenu(journey.page, 'Preferences')
  await journey.control('heading', '应用设置').waitFor()
  await journey.page.locator('.sidebar-user-entry').click()
  await journey.control('menuitem', 'Language English').waitFor()
  await journey.picture('english')
  await journey.page.keyboard.press('Escape')
  await journey.control('button', 'Collapse navigation').click()

  await journey.restart()
  // One label proves both settings: it is English, and it offers to expand, so the rail is still
  // collapsed.
  await journey.control('button', 'Expand navigation').waitFor()
  await journey.control('button', 'Cloud drive').click()
  // The drive page itself still counts its items in Chinese.
  await journey.page.getByText(/^\d+ 个项目/).waitFor()
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('collapsed')
})
