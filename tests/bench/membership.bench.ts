/*
 * Measures the membership views in the window and the services behind them. The window figures
 * share one signed-in run: first how much later a view fills than its bare requests, then how soon
 * a payment shows and whether polling ends once the page is left. The growth figures need no
 * window and time the same calls on a short and on a long history. They start services of their
 * own, after those of the window are closed.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { aClient } from '../../services/client.fixture.ts'
import { allSamples } from '../../services/trial-account.ts'
import { Installation } from '../support/installation.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { TestServices } from '../support/services.ts'
import { durationMs, type Figure, median } from './measuring/figure.ts'
import { duringRun, inWindow } from './measuring/runs.ts'

/**
 * An odd number, so that the median is one of the measured delays.
 */
const openings = 9
/**
 * Matches the request for a single order; the list of orders has no id at its end and doesn't
 * count.
 */
const orderPolls = /^GET .*\/payments\/orders\/\w+$/

/** The requests of each view, in the rounds in which it sends them. */
const views = [
  {
    name: 'the membership page',
    entry: '订阅与账单',
    filled: '.vrd-quota',
    rounds: [
      ['subscriptions/plans', 'subscriptions/current', 'benefits/cards', 'subscriptions/payments/orders'],
      ['usage/limits'],
    ],
  },
  {
    name: 'the rewards dialog',
    entry: '邀请与奖励',
    filled: '.vrd-rewards-balance',
    rounds: [['referrals/me?offset=0&limit=1', 'activity-points/me', 'activity-rewards/me']],
  },
]

export default async function* bench(): AsyncIterable<Figure> {
  yield* await windowFigures()
  yield* growthFigures()
}

async function windowFigures(): Promise<Figure[]> {
  const services = await TestServices.start({ samples: allSamples })
  const installation = await Installation.create({ serviceOrigin: services.origin })
  const measure = async (page: Page) => {
    await signIn(page, services.trial)
    return [...(await openingFigures(page)), ...(await paymentFigures(page, services))]
  }
  try {
    return await duringRun(installation.launch(), () => inWindow(installation, measure))
  } finally {
    await installation.remove()
    await services.close()
  }
}

async function openingFigures(page: Page): Promise<Figure[]> {
  const figures: Figure[] = []
  for (const { name, entry, filled, rounds } of views) {
    const delays = []
    for (let opening = 0; opening < openings; opening++) {
      // Measured anew before each opening, so that both times meet the machine in much the same
      // state. With 40 ms bare and 110 ms until filled, the delay is 70 ms.
      const bareMs = await bareRequestsMs(page, rounds)
      delays.push((await untilFilledMs(page, entry, filled)) - bareMs)
      await goHome(page)
    }
    figures.push({
      name: `${name} is filled later than its bare requests by`,
      value: median(delays),
      unit: 'ms',
      goal: { atMost: 100 },
    })
  }
  return figures
}

/**
 * The requests of a round go out together, and the next round waits for all of them, so each round
 * costs about as much as its slowest request.
 */
function bareRequestsMs(page: Page, rounds: string[][]): Promise<number> {
  return page.evaluate(async given => {
    const start = performance.now()
    for (const paths of given) {
      const replies = await Promise.all(
        paths.map(path => window.desktop.businessRequest({ method: 'GET', path: `/v1/${path}` })),
      )
      if (!replies.every(reply => reply.ok && reply.value.status === 200)) throw new Error('A bare request failed')
    }
    return performance.now() - start
  }, rounds)
}

async function untilFilledMs(page: Page, entry: string, filled: string): Promise<number> {
  await page.locator('.sidebar-user-entry').click()
  return page.getByRole('menuitem', { name: entry }).evaluate(async (row: HTMLElement, selector) => {
    // A menu doesn't close before it has finished opening, and nobody clicks as fast as that.
    await Promise.all(
      row
        .closest('[role=menu]')
        ?.getAnimations()
        .map(({ finished }) => finished) ?? [],
    )
    // The clock starts in the page once the menu stands, so neither the animation nor the driver's
    // calls are counted.
    const start = performance.now()
    row.click()
    // Looks once per frame. The selector must not match before the click, which is why the caller
    // goes home after each opening.
    while (!document.querySelector(selector)) await new Promise(requestAnimationFrame)
    return performance.now() - start
  }, filled)
}

async function goHome(page: Page): Promise<void> {
  // An open dialog would be in the way of the button, so it is closed first.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: '进入首页' }).click()
}

/** Each order is paid just after a poll, so that it waits longest for the next. */
async function paymentFigures(page: Page, services: TestServices): Promise<Figure[]> {
  const { orders, memberships } = services.office
  async function openCheckout() {
    await goHome(page)
    // A payment leaves the account on Ultra. Without this step back, the next wait for Ultra would
    // end at once.
    memberships.setTier(services.trial.id, 'pro')
    await chooseFromAccountMenu(page, '订阅与账单')
    await page.getByRole('button', { name: '购买一个月' }).click()
    // The hold only serves to learn when a poll comes in, and is let go right away.
    const poll = services.hold(orderPolls)
    await poll.arrived
    poll.release()
  }

  const figures: Figure[] = []
  for (const dialog of ['open', 'closed']) {
    await openCheckout()
    const value = await durationMs(async () => {
      // The order is paid in the office and not in the window, which has to find out by asking.
      for (const { id } of orders.listPayable()) orders.pay(id)
      if (dialog === 'closed') await page.keyboard.press('Escape')
      await page.waitForFunction(() => document.querySelector('.vrd-plan-card[aria-current]')?.ariaLabel === 'Ultra')
    })
    figures.push({ name: `a payment shows, with the dialog ${dialog}`, value, unit: 'ms', goal: { atMost: 3300 } })
  }

  await openCheckout()
  // This order stays unpaid, so no payment can be what ends the polling.
  await goHome(page)
  // The polls of the checkouts so far are taken off: 12 before and 12 after the wait give 0.
  const before = services.requests(orderPolls).length
  await sleep(7000)
  const value = services.requests(orderPolls).length - before
  return [...figures, { name: 'polls in the 7 s after the page is left', value, unit: '', goal: { atMost: 0 } }]
}

async function* growthFigures(): AsyncIterable<Figure> {
  const few = await aLongHistory(100)
  const many = await aLongHistory(100_000)
  try {
    for (const name of ['a history page', 'a redemption', '100 quota checks'] as const) {
      const withFew: number[] = []
      const withMany: number[] = []
      // In turns, so that a busy moment of the machine hits both.
      for (let round = 0; round < 41; round++) {
        withFew.push(await durationMs(few[name]))
        withMany.push(await durationMs(many[name]))
      }
      // A ratio depends less on the machine's speed than a time does: medians of 6 ms and 4 ms
      // give 1.5.
      yield {
        name: `${name}, with 100,000 entries and charges against 100`,
        value: median(withMany) / median(withFew),
        unit: 'times',
        goal: { atMost: 2 },
      }
    }
  } finally {
    await Promise.all([few.services.close(), many.services.close()])
  }
}

async function aLongHistory(length: number) {
  const services = await TestServices.start()
  const { points, quotas, shop } = services.office
  const { id, call, outcome } = aClient(services)
  for (let entry = 0; entry < length; entry++) {
    points.book(id, 1, '测试')
    quotas.charge(id, 1)
  }
  const reward = { type: 'refresh_card', card_kind: '5h', quantity: 1, valid_days: 1 } as const
  // Each of the 41 rounds redeems one card at a price of 1, so points and stock have to last for
  // 41; the short history has 100 of both.
  const item_id = shop.addItem({ catalog: 'rewards', name: '卡', reward, price: 1, remaining: 100 })
  const succeed = async (...request: Parameters<typeof outcome>) => {
    // A refusal may be quicker than the real work, so it must not pass as a sample.
    if ((await outcome(...request)) !== '200') throw new Error(services.refusals.at(-1))
  }
  // The history page lies halfway in, at offset 50 or 50,000, so the cost of skipping entries
  // would show in the ratio.
  return {
    services,
    'a history page': () => succeed(`GET activity-points/ledger?offset=${length / 2}&limit=10`),
    async 'a redemption'() {
      const { preview_token } = await call('POST activity-rewards/redemptions/preview', { item_id })
      // The new operation id keeps a round from being taken for a repeat of the one before.
      await succeed('POST activity-rewards/redemptions', { item_id, preview_token, operation_id: randomUUID() })
    },
    '100 quota checks': () => Array.from({ length: 100 }, () => quotas.requireQuota(id)),
  }
}
