/*
 * Measures the plans page in the running application: its longest task and the changes made by
 * idle polls with 1,000 plans, and how much later it opens than with 10. `withPlans` builds and
 * removes a whole installation around the work it is given. The three measurements of the large
 * page share one page and run in the order of the array. The stored opening has to stay last,
 * because it makes the plan service fail from then on.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { planDayKey } from '../../../common/plans/index.ts'
import { aPlanConfig } from '../../../common/plans/plans.fixture.ts'
import type { PlanConfig } from '../../../services/plans/config/plan-config.ts'
import { dayMs } from '../../../services/store/durations.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { faults, TestServices } from '../../support/services.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'

const openings = 5
const pollsMs = 11_000

/**
 * Without `exact`, a short name such as 月 would also match buttons that merely contain it.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

export async function* fullPage(): AsyncIterable<Figure> {
  // Measured before the large installation starts, so that the two do not compete for the
  // processor.
  const fewMs = await withPlans(10, storedOpeningMs)
  yield* await withPlans(1000, async (page, services) => [
    {
      name: 'longest stretch in month view, filters and search',
      value: await longestStretchMs(page),
      unit: 'ms',
      goal: { atMost: 50 },
    },
    {
      name: 'changes to the page by polls that find none',
      value: await changesWhilePolling(page, services),
      unit: '',
      goal: { atMost: 0 },
    },
    {
      name: 'the stored page with 1,000 plans, later than with 10',
      value: (await storedOpeningMs(page, services)) - fewMs,
      unit: 'ms',
      goal: { atMost: 150 },
    },
  ])
}

/** One in twenty is daily, and the others are spread over the weeks around today. The page has them all. */
async function withPlans<Result>(count: number, work: (page: Page, services: TestServices) => Promise<Result>) {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    for (let index = 0; index < count; index++) {
      const repeat = index % 20 === 0 ? 'daily' : 'once'
      // Single plans lie from 29 days back to 29 days ahead: index 61 gives 61 % 60 - 30 = -29.
      // Daily ones begin 60 days back, so they already recur throughout the weeks shown.
      const start_date = planDayKey(Date.now() + (repeat === 'daily' ? -60 : (index % 60) - 30) * dayMs)
      const schedule = { start_date, local_time: '09:00', repeat } as const
      const config = aPlanConfig({
        title: `传代第 ${index} 瓶细胞`,
        note: '1:6 传代，留一瓶备用。'.repeat(5),
        schedule,
      })
      // Written straight into the service before the application is launched, so creating them
      // costs the page nothing.
      services.office.planner.plans.create(services.trial.id, config as PlanConfig)
    }
    async function onPlansPage(page: Page): Promise<Result> {
      await signIn(page, services.trial)
      await button(page, '计划').click()
      await page.getByText('云端保存 · 所有设备同步').waitFor()
      return work(page, services)
    }
    return await duringRun(installation.launch(), () => inWindow(installation, onPlansPage, { watchNetwork: false }))
  } finally {
    await installation.remove()
    await services.close()
  }
}

/** From the click in the rail to the frame with the first plan, while the service gives none. */
async function storedOpeningMs(page: Page, services: TestServices): Promise<number> {
  // This fault outlasts the function. With each plan request answered by 503, the tiles can come
  // only from what the page has stored.
  services.faults.always(/\/api\/plans\//, faults.answerWith(503))
  const samples = []
  for (let round = 0; round < openings; round++) {
    await page.reload()
    await page.locator('.sidebar-user-entry[aria-haspopup]').waitFor()
    // Lets the work of the reload die down, so that it is not counted as part of the opening.
    await sleep(1000)
    const openingMs = await button(page, '计划').evaluate(async (entry: HTMLElement) => {
      const start = performance.now()
      entry.click()
      while (!document.querySelector('.vrd-plan-tile')) await new Promise(requestAnimationFrame)
      // A frame callback runs before its frame is laid out and painted. The posted task gets its
      // turn after that, so the time includes the rendering of the tiles.
      await scheduler.postTask(() => {}, { priority: 'user-blocking' })
      return performance.now() - start
    })
    samples.push(openingMs)
  }
  return median(samples)
}

/** In processor time, from the browser's trace: its own list of long tasks leaves out those under 50 ms. */
async function longestStretchMs(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  const events: Record<string, string>[] = []
  // Events arrive in batches until `Tracing.tracingComplete`, so the list may be read only after
  // that.
  devtools.on('Tracing.dataCollected', ({ value }) => events.push(...value))
  // Found beforehand, since a search by role is itself work for the page.
  const month = await button(page, '月').elementHandle()
  const list = await button(page, '列表').elementHandle()
  // The order matters: filter and search are reset before the list opens, and the month view is
  // drawn a second time coming from the list, with all plans in it.
  const steps = [
    () => month?.click(),
    () => page.selectOption('[aria-label=计划状态]', 'paused'),
    () => page.selectOption('[aria-label=计划状态]', 'all'),
    () => page.locator('[aria-label=搜索计划]').pressSequentially('传代第 1', { delay: 120 }),
    () => page.fill('[aria-label=搜索计划]', ''),
    () => list?.click(),
    () => month?.click(),
  ]
  await devtools.send('Tracing.start', {
    traceConfig: { includedCategories: ['disabled-by-default-devtools.timeline', 'blink.user_timing'] },
  })
  // The mark appears in the trace with the process and thread of the page, which tells its tasks
  // from those of other threads. It has to be set after tracing has started.
  await page.evaluate(() => void performance.mark('page-thread'))
  for (const step of steps) {
    await step()
    // Work that a step puts off still falls into the trace this way.
    await sleep(1000)
  }
  // The listener is attached before the end is requested, since the completion event could
  // otherwise pass unheard.
  await Promise.all([new Promise(done => devtools.once('Tracing.tracingComplete', done)), devtools.send('Tracing.end')])
  const mark = events.find(({ name }) => name === 'page-thread')
  const tasks = events.filter(({ name, pid, tid }) => name === 'RunTask' && pid === mark?.pid && tid === mark?.tid)
  // `tdur` is processor time in microseconds, so 62,500 becomes 62.5 ms. A task without it counts
  // as 0.
  const tasksMs = tasks.map(({ tdur = 0 }) => Number(tdur) / 1000)
  // A trace without usable tasks would give 0 and meet the goal, so it is an error instead.
  if (!tasksMs.some(ms => ms > 0)) throw new Error('The trace holds no tasks')
  return tasksMs.reduce((longest, ms) => Math.max(longest, ms))
}

/** Only a refresh writes, so its requests count too. */
async function changesWhilePolling(page: Page, services: TestServices): Promise<number> {
  // Counts from the start of the services, so only differences between two calls mean anything.
  const asked = (path: string) => services.requests(`GET /api/plans/v1/${path}`).length
  const before = { polls: asked('changes'), refreshes: asked('capabilities') }
  const mutations = await page.locator('main').evaluate(async (main, waitMs) => {
    let count = 0
    const observer = new MutationObserver(records => {
      count += records.length
    })
    observer.observe(main, { subtree: true, childList: true, attributes: true, characterData: true })
    await new Promise(done => setTimeout(done, waitMs))
    observer.disconnect()
    return count
  }, pollsMs)
  // If no poll fell into the 11 seconds, a count of 0 would prove nothing.
  if (asked('changes') === before.polls) throw new Error('The page did not poll')
  return mutations + asked('capabilities') - before.refreshes
}
