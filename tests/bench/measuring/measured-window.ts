import type { Browser, CDPSession, Page } from 'playwright-core'
import type { ConversationState } from '../../../common/conversation/index.ts'
import { StandingDesktop } from '../../../renderer/shell/desktop.fixture.ts'
import { FakeSessionManager } from '../../../renderer/workspace/workbench/session-manager.fixture.ts'
import { showWithFakeDesktop } from '../../support/window/fake-desktop-page.ts'

/** The built page in headless Chromium, with a fake in place of the main process: its costs are the window's alone. */
export class MeasuredWindow {
  private constructor(
    readonly page: Page,
    readonly manager: FakeSessionManager,
    private readonly devtools: CDPSession,
  ) {}

  static async onHome(browser: Browser, manager: FakeSessionManager): Promise<MeasuredWindow> {
    const page = await browser.newPage({ viewport: { width: 1240, height: 820 } })
    await showWithFakeDesktop(page, manager.fake)
    await page.locator('.sidebar').waitFor()
    await page.route('**/workbench', async route =>
      route.fulfill({ json: await manager.fake.link.invoke('vrd:workbench', route.request().postDataJSON()) }),
    )
    await page.evaluate(markArrivals)
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
    return new MeasuredWindow(page, manager, devtools)
  }

  static async onWorkspace(browser: Browser, manager = new FakeSessionManager(new StandingDesktop())) {
    const window = await MeasuredWindow.onHome(browser, manager)
    await window.goToWorkspace()
    return window
  }

  async goToWorkspace(): Promise<void> {
    this.manager.fake.push('vrd:desktop-navigate', 'tasks')
    await this.page.getByRole('button', { name: '关闭运行状态' }).click()
    await this.page.locator('.vrd-agent-composer').waitFor()
  }

  /** Returns the time from the view's arrival in the page to the end of the frame that shows `lastText`. */
  show(sessionId: string, state: ConversationState, lastText: string): Promise<number> {
    return msUntilAnswer(this.page, lastText, () => {
      this.manager.selected = sessionId
      this.manager.fields.state = state
      this.manager.announce()
    })
  }

  /** The processor time that the page's thread spends meanwhile. */
  async workMs(work: () => Promise<unknown>): Promise<number> {
    const busySeconds = async () => {
      const { metrics } = await this.devtools.send('Performance.getMetrics')
      return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN
    }
    const before = await busySeconds()
    await work()
    return ((await busySeconds()) - before) * 1000
  }

  /** Returns a function that lists the page's tasks of over 50 ms since its last call. */
  async watchStretches(): Promise<() => Promise<number[]>> {
    const stretches = await this.page.evaluateHandle(() => {
      const durations: number[] = []
      const observer = new PerformanceObserver(list => durations.push(...list.getEntries().map(task => task.duration)))
      observer.observe({ type: 'longtask' })
      return durations
    })
    return () => stretches.evaluate(durations => durations.splice(0))
  }

  async heapBytes(): Promise<number> {
    await this.devtools.send('HeapProfiler.collectGarbage')
    return (await this.devtools.send('Runtime.getHeapUsage')).usedSize
  }
}

/** From the page's last mark `start` to the end of the frame in which the last answer ends with `lastText`. */
export async function msUntilAnswer(page: Page, lastText: string, cause: () => unknown): Promise<number> {
  const watching = await page.evaluateHandle(watchFor, lastText)
  await cause()
  return watching.evaluate(({ drawnMs }) => drawnMs)
}

// These run in the page, so they can use nothing else of this file.

/** Views are fetched, as the shell's large results are: the driver's own way of passing them would cost the page more than drawing them. */
function markArrivals(): void {
  const invoke = Reflect.get(window, 'fakeInvoke')
  Reflect.set(window, 'fakeInvoke', async (channel: string, payload?: { kind?: string }) => {
    if (channel !== 'vrd:workbench') return invoke(channel, payload)
    const result = await (await fetch('/workbench', { method: 'POST', body: JSON.stringify(payload) })).json()
    if (payload?.kind === 'snapshot') performance.mark('start')
    return result
  })
}

function watchFor(text: string): { drawnMs: Promise<number> } {
  const lastBlock = () => {
    const answers = document.querySelectorAll('.vrd-turn:last-of-type .vrd-agent-message .vrd-prose')
    return answers.item(answers.length - 1)?.lastElementChild
  }
  const drawnMs = new Promise<number>((resolve, reject) => {
    setTimeout(() => reject(new Error(`No answer ends with ${text}`)), 60_000)
    const observer = new MutationObserver(() => {
      if (!lastBlock()?.textContent.endsWith(text)) return
      observer.disconnect()
      // A turn is drawn within a frame or just before one. The layout is forced, so that it counts either way.
      document.body.getBoundingClientRect()
      setTimeout(() => resolve(performance.measure('drawn', 'start').duration))
    })
    observer.observe(document.body, { childList: true, characterData: true, subtree: true })
  })
  return { drawnMs }
}
