/*
 * Drives the services' own web pages in a plain headless browser, without the desktop app. What a
 * page is told is then checked in the office that runs behind it, so each form is tested up to its
 * effect. The steps share one office and one page: the run opened at the start is the one paired
 * later, and the reports are looked at on the page where the policy step ended.
 */
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startServices } from '../support/services.ts'
import { headlessChromium } from '../support/window/driven-chromium.ts'

test("in a browser, the services' own pages take a payment, pair a QA build, publish an announcement and set the policy", async () => {
  const { origin, office, trial } = await startServices({ samples: ['rewards'] })
  const browser = await chromium.launch({ executablePath: headlessChromium() })
  // Registered right after the launch, so that the browser closes even when a later step fails.
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  // An order has to exist before the developers' page has a payment link to follow.
  office.orders.create(trial.id, 'ultra')

  await page.goto(`${origin}/developers`)
  await page.getByRole('button', { name: 'Open a run' }).click()
  await page.getByText('prepared').waitFor()
  await page.screenshot({ path: 'out/tour/service-pages/developers.png', fullPage: true })
  await page.getByRole('link', { name: '/pay/' }).click()
  await page.screenshot({ path: 'out/tour/service-pages/pay.png' })
  await page.getByRole('button', { name: 'Pay' }).click()
  await page.getByText('Paid.').waitFor()
  expect(office.memberships.findTier(trial.id)).toBe('ultra')

  await page.goto(`${origin}/developers`)
  await page.getByRole('link', { name: 'Pair a desktop' }).click()
  // The same values go into the form and into the exchange below, because a ticket is redeemed
  // together with the pairing it was made for.
  const pairing = { client: 'mac', installation_id: 'a'.repeat(32), challenge: 'b'.repeat(64) } as const
  await page.getByRole('textbox').fill(JSON.stringify(pairing))
  await page.getByRole('button', { name: 'Make a hand-over code' }).click()
  await page.getByRole('heading', { name: 'Hand-over code' }).waitFor()
  // The browser has already decoded the page, so the text can be parsed as JSON without further
  // work.
  const { ticket } = JSON.parse(await page.locator('samp').innerText())
  expect(office.qaBindings.exchange(ticket, pairing).run.state).toBe('prepared')

  await page.goto(`${origin}/developers`)
  await page.getByRole('link', { name: 'Publish an announcement' }).click()
  // The tags are there to be shown as text. If the page took them for markup, the search for the
  // literal title below would find nothing.
  await page.getByLabel('Title').fill('<b>今晚维护</b>')
  await page.screenshot({ path: 'out/tour/service-pages/announcement.png' })
  await page.getByRole('button', { name: 'Publish' }).click()
  await page.getByText('<b>今晚维护</b>').waitFor()
  await page.getByRole('link', { name: 'Set the release policy' }).click()
  await page.getByLabel('Oldest supported version').fill('0.2.0')
  await page.getByRole('button', { name: 'Set' }).click()
  await page.getByText('Versions below 0.2.0').waitFor()
  // 0.1.0 lies below the oldest supported 0.2.0 and so is blocked.
  expect(office.releasePolicy.answerFor('0.1.0', 'stable').policy.state).toBe('blocked')

  const activity = { event_id: 'an-event', action: 'plan_run' }
  // Stored behind the page's back, so the page has to be loaded again to show it.
  office.reports.store('activity', trial.id, [activity])
  await page.reload()
  await page.screenshot({ path: 'out/tour/service-pages/reports.png', fullPage: true })
  await page.getByRole('link', { name: 'Read them whole' }).click()
  await page.getByText('"event_id":"an-event"').waitFor()
})
