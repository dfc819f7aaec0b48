/*
 * Measures what many open tabs cost in processor time, switching time and memory. A local server
 * provides the pages, and one application is led through a fixed sequence: a spinner alone, two
 * tabs, all tabs hidden, all tabs shown, none. Each figure is set against a baseline taken earlier
 * in that same sequence, so the steps can't be reordered freely. The page helpers act through the
 * visible buttons and find tabs by title, which the server derives from the host name.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { inATask } from '../measuring/in-a-task.ts'
import { collectMainGarbage } from '../measuring/main-thread.ts'
import { cpuPercentDuring, heldMemoryMb, isOfApplication } from '../measuring/process-costs.ts'
import { inWindow } from '../measuring/runs.ts'

/**
 * Counts the tab with the spinner, which is the last one.
 */
const tabCount = 24
/** Chromium keeps the process of a closed page for a while, and tidies up after a new one. */
const settleMs = 15_000
const cpuMs = 10_000

const spinner = `<style>@keyframes turn { to { rotate: 1turn } }</style>
  <div style="width: 24px; height: 24px; border: 3px dotted; border-radius: 50%; animation: turn 1s linear infinite"></div>`

/** Each tab shows a site of its own, and so has a process of its own. */
export async function* manyTabs(): AsyncIterable<Figure> {
  // The title is the first label of the host, so site7.localhost gives site7, the name under which
  // openTab and closeTabs look for the tab.
  const server = createServer(({ url, headers }, response) => {
    const body = url === '/spinner' ? spinner : '<p>Text</p>'.repeat(50)
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${headers.host?.split('.')[0]}</title>${body}`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  try {
    const { port } = server.address() as AddressInfo
    yield* inATask((installation, _services, run) => measure(installation, run, port))
  } finally {
    // Closing alone would leave the connections that the tabs keep alive, and with them the
    // server.
    server.close().closeAllConnections()
  }
}

async function* measure(installation: Installation, run: ApplicationProcess, port: number): AsyncIterable<Figure> {
  const act = <T>(work: (page: Page) => Promise<T>) => inWindow(installation, work)
  // The pause comes before the reading, so work left over from the previous step isn't measured.
  const settled = <T>(read: () => Promise<T>) => sleep(settleMs).then(read)
  const cpuPercent = () => settled(() => cpuPercentDuring(installation, cpuMs))
  // Garbage alone makes more of a difference than the goal allows, and is collected when it suits V8.
  async function memoryMb(): Promise<number> {
    // The main process and the page have separate heaps, so each is asked to collect. The wait
    // that follows leaves time for the processes of closed pages to go.
    await collectMainGarbage(installation, run)
    await act(page => page.requestGC())
    return settled(() => heldMemoryMb(installation, isOfApplication))
  }
  // The upper bound is left out: open(2, 23) opens site2 to site22, which with the two before and
  // the spinner after makes 24.
  const open = (from: number, to: number, path = '/') =>
    act(async page => {
      for (let index = from; index < to; index++) await openTab(page, `site${index}`, `:${port}${path}`)
    })

  await act(toggleBrowser)
  await open(0, 1, '/spinner')
  // Contains the application's own idle cost as well, which therefore drops out of the difference
  // below.
  const shownAlone = await cpuPercent()
  await act(closeTabs)
  // Taken after a tab has been opened and closed once, so what the browser keeps from its first
  // use isn't counted as growth.
  const memoryBefore = await memoryMb()

  await open(0, 2)
  const withTwo = await act(timeSwitches)
  await open(2, tabCount - 1)
  // Opened last, so the spinner's tab is the current one when the browser is hidden.
  await open(tabCount - 1, tabCount, '/spinner')
  await act(toggleBrowser)
  const hidden = await cpuPercent()
  yield {
    name: `${tabCount} hidden tabs with a spinner, beyond that page shown alone (${shownAlone.toFixed(0)} %)`,
    value: hidden - shownAlone,
    unit: '% of a core',
    goal: { atMost: 15 },
  }

  // The browser is shown again, and a still page takes the spinner's place, so the count stays at
  // 24 but no animation disturbs the timing of switches.
  await act(async page => {
    await toggleBrowser(page)
    await page.getByRole('button', { name: `关闭网页 site${tabCount - 1}`, exact: true }).click()
  })
  await open(tabCount - 1, tabCount)
  yield {
    name: `a switch between two of ${tabCount} tabs, against two alone (${withTwo.toFixed(1)} ms)`,
    value: (await act(timeSwitches)) / withTwo,
    unit: 'times',
    goal: { atMost: 1.2 },
  }

  await act(closeTabs)
  const name = `memory held after closing them all, beyond that before (${memoryBefore.toFixed(0)} MB)`
  yield { name, value: (await memoryMb()) - memoryBefore, unit: 'MB', goal: { atMost: 30 } }
}

/**
 * The same button shows and hides the browser, so callers have to know which state they are in.
 */
function toggleBrowser(page: Page): Promise<void> {
  return page.getByRole('button', { name: '网页', exact: true }).click()
}

/**
 * Returns once the tab bears the site's name, which shows that the page's title has arrived.
 */
async function openTab(page: Page, site: string, rest: string): Promise<void> {
  await page.getByRole('button', { name: '科研首页' }).click()
  await page.getByRole('textbox', { name: '搜索或输入网址' }).fill(`http://${site}.localhost${rest}`)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: site, exact: true }).waitFor()
}

async function closeTabs(page: Page): Promise<void> {
  // The titles are read once, before any tab goes, and must be unique. Waiting for each tab to
  // leave keeps the next click from meeting a list that is still changing.
  for (const title of (await page.getByRole('tab').allInnerTexts()).reverse()) {
    await page.getByRole('button', { name: `关闭网页 ${title}`, exact: true }).click()
    await page.getByRole('tab', { name: title, exact: true }).waitFor({ state: 'detached' })
  }
}

/** From the click on a tab until its page is placed and the tab is marked. A frame's wait would hide any difference. */
async function timeSwitches(page: Page): Promise<number> {
  const samples = await page.locator('.seat.shown').evaluate(async seat => {
    // The locator looks into open shadow roots, whereas the page's own queries don't. So the
    // pages' elements are reached from the root of the one found.
    const stage = seat.getRootNode() as ShadowRoot
    // The first two tabs in both measurements, so only the number of others differs.
    const tabs = [...document.querySelectorAll<HTMLElement>('.vrd-research-browser [role=tab]')].slice(0, 2)
    const durations = []
    for (let round = 0; round < 200; round++) {
      const tab = tabs[round % 2] as HTMLElement
      const before = stage.querySelector('.shown')
      // Done means that the tab is selected and the page shown before has lost its mark. A click
      // on the tab already selected would never get there, so the rounds alternate and the second
      // tab or a later one must be current at the start.
      const isDone = () => tab.ariaSelected === 'true' && !before?.matches('.shown')
      const done = Promise.withResolvers<void>()
      const observer = new MutationObserver(() => isDone() && done.resolve())
      // An observer doesn't see into a shadow root from outside, so the root and the tab are
      // watched separately. Its callback runs as a microtask, without waiting for a frame.
      for (const root of [stage, tab]) observer.observe(root, { subtree: true, attributes: true })
      const start = performance.now()
      tab.click()
      await done.promise
      durations.push(performance.now() - start)
      observer.disconnect()
      // Lets what the switch has set off run out before the next one. It isn't part of the sample.
      await new Promise(resolve => setTimeout(resolve, 50))
    }
    return durations
  })
  // Drops the first 100 of 200 samples, in which the code is still warming up.
  return median(samples.slice(samples.length / 2))
}
