// The built page in headless Chromium, with a fake in place of the main process: these are the window's costs alone.

import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, type CDPSession, chromium, type Page } from 'playwright-core'
import { aConversation, anItem, aUserMessage } from '../../common/conversation/conversation.fixture.ts'
import type { ConversationState } from '../../common/conversation/index.ts'
import { StandingDesktop } from '../../renderer/shell/desktop.fixture.ts'
import { aLongConversation, paragraph } from '../../renderer/workspace/conversation/long-conversation.fixture.ts'
import { FakeSessionManager } from '../../renderer/workspace/workbench/session-manager.fixture.ts'
import { installedChromium } from '../support/driven-chromium.ts'
import { showWithFakeDesktop } from '../support/fake-desktop-page.ts'
import { type Figure, median } from './figure.ts'

interface Workspace {
  page: Page
  devtools: CDPSession
  manager: FakeSessionManager
}

const rounds = 7
const answerLength = 200_000
const charactersPerMs = 50
const scrollPxPerFrame = 200
const lastWords = '回答到此结束'
const section = `## 结果\n\n${paragraph.repeat(4)}| 基因 | log2FC |\n|---|---:|\n| *Cidea* | 5.82 |\n\n- 质控\n- 比对\n\n`
const answer = `${section.repeat(Math.ceil(answerLength / section.length))}${lastWords}`

export default async function* bench(): AsyncIterable<Figure> {
  const browser = await chromium.launch({ executablePath: installedChromium() })
  try {
    yield* longAnswer(await openWorkspace(browser))
    yield* longConversation(await openWorkspace(browser))
  } finally {
    await browser.close()
  }
}

async function* longAnswer(workspace: Workspace): AsyncIterable<Figure> {
  const onceMs = []
  for (let round = 0; round < 3; round++) {
    const state = withAnswer(answer, 'completed')
    onceMs.push(await workMs(workspace, () => show(workspace, `once${round}`, state, lastWords)))
    await show(workspace, 'streamed', withAnswer('正在读取', 'inProgress'), '正在读取')
  }
  const stretches = await workspace.page.evaluateHandle(() => {
    const durations: number[] = []
    const observer = new PerformanceObserver(list => durations.push(...list.getEntries().map(task => task.duration)))
    observer.observe({ type: 'longtask' })
    return durations
  })
  const streamedMs = await workMs(workspace, () => stream(workspace))
  const long = await stretches.jsonValue()
  yield { name: 'a long answer streams: stretches over 50 ms', value: long.length, unit: '', goal: { atMost: 0 } }
  yield {
    name: `its work, against the ${Math.round(median(onceMs))} ms of drawing it once`,
    value: streamedMs / median(onceMs),
    unit: 'times',
    goal: { atMost: 3 },
  }
}

async function* longConversation(workspace: Workspace): AsyncIterable<Figure> {
  // Both end in the same turns, so the same is on the screen.
  const showSmall = () => show(workspace, 'small', aLongConversation(5, 496), '第 500 个结论')
  const showLarge = () => show(workspace, 'large', aLongConversation(500), '第 500 个结论')
  await showSmall()
  const heapBefore = await heapBytes(workspace)

  const [largeMs, smallMs] = [[] as number[], [] as number[]]
  for (let round = 0; round < rounds; round++) {
    for (const [times, showOne] of [
      [largeMs, showLarge],
      [smallMs, showSmall],
    ] as const) {
      await show(workspace, 'between', withAnswer('另一个会话', 'completed'), '另一个会话')
      times.push(await showOne())
    }
  }
  yield {
    name: `5,000 items drawn, against the ${Math.round(median(smallMs))} ms of 50`,
    value: median(largeMs) / median(smallMs),
    unit: 'times',
    goal: { atMost: 1.2 },
  }

  await showLarge()
  const value = await workspace.page.locator('.vrd-message-scroll').evaluate(framesPerSecond, scrollPxPerFrame)
  yield { name: 'scrolling them from end to end', value: Math.round(value), unit: 'frames/s', goal: { atLeast: 60 } }

  await showSmall()
  const keptBytes = (await heapBytes(workspace)) - heapBefore
  yield { name: 'heap kept after leaving them', value: keptBytes / 1e6, unit: 'MB', goal: { atMost: 10 } }
}

async function openWorkspace(browser: Browser): Promise<Workspace> {
  const page = await browser.newPage({ viewport: { width: 1240, height: 820 } })
  const manager = new FakeSessionManager(new StandingDesktop())
  await showWithFakeDesktop(page, manager.fake)
  await page.locator('.sidebar').waitFor()
  manager.fake.push('vrd:desktop-navigate', 'tasks')
  await page.locator('.vrd-agent-composer').waitFor()
  await page.exposeFunction('workbenchAsJson', async (request: unknown) =>
    JSON.stringify(await manager.fake.link.invoke('vrd:workbench', request)),
  )
  await page.evaluate(markArrivals)
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  return { page, devtools, manager }
}

function withAnswer(text: string, status: 'inProgress' | 'completed'): ConversationState {
  const items = [aUserMessage(), anItem({ text, status })]
  return aConversation(status === 'completed' ? { status, items } : { status: 'running', turnId: 't1', items })
}

/** Returns the time from the view's arrival in the page to the end of the frame that shows `lastText`. */
async function show({ page, manager }: Workspace, sessionId: string, state: ConversationState, lastText: string) {
  const watching = await page.evaluateHandle(watchFor, lastText)
  manager.selected = sessionId
  manager.fields.state = state
  manager.announce()
  return watching.evaluate(({ drawnMs }) => drawnMs)
}

async function stream(workspace: Workspace): Promise<void> {
  const start = performance.now()
  for (let length = 0; length < answer.length; length = (performance.now() - start) * charactersPerMs) {
    workspace.manager.fields.state = withAnswer(answer.slice(0, Math.min(length, answerLength)), 'inProgress')
    workspace.manager.announce()
    // The page reads a new view at most every 80 ms. A push for every piece would only measure the driver.
    await sleep(20)
  }
  await show(workspace, 'streamed', withAnswer(answer, 'completed'), lastWords)
}

async function workMs({ devtools }: Workspace, work: () => Promise<unknown>): Promise<number> {
  const busySeconds = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN
  }
  const before = await busySeconds()
  await work()
  return ((await busySeconds()) - before) * 1000
}

async function heapBytes({ devtools }: Workspace): Promise<number> {
  await devtools.send('HeapProfiler.collectGarbage')
  return (await devtools.send('Runtime.getHeapUsage')).usedSize
}

// These run in the page, so they can use nothing else of this file.

/** Views travel as text: the driver's own way of passing objects would cost the page more than drawing them. */
function markArrivals(): void {
  const invoke = Reflect.get(window, 'fakeInvoke')
  Reflect.set(window, 'fakeInvoke', async (channel: string, payload?: { kind?: string }) => {
    if (channel !== 'vrd:workbench') return invoke(channel, payload)
    const result = JSON.parse(await Reflect.get(window, 'workbenchAsJson')(payload))
    if (payload?.kind === 'snapshot') performance.mark('view')
    return result
  })
}

function watchFor(text: string): { drawnMs: Promise<number> } {
  const lastParagraph = () =>
    document.querySelector('.vrd-turn:last-of-type [data-timeline-item-id$=":answer"] p:last-child')
  const drawnMs = new Promise<number>(resolve => {
    const observer = new MutationObserver(() => {
      if (!lastParagraph()?.textContent.endsWith(text)) return
      observer.disconnect()
      // A turn is drawn within a frame or just before one. The layout is forced, so that it counts either way.
      document.body.getBoundingClientRect()
      setTimeout(() => resolve(performance.measure('drawn', 'view').duration))
    })
    observer.observe(document.body, { childList: true, characterData: true, subtree: true })
  })
  return { drawnMs }
}

async function framesPerSecond(viewport: Element, stepPx: number): Promise<number> {
  const start = await new Promise(requestAnimationFrame)
  let frames = 0
  for (; viewport.scrollTop > 0; frames++) {
    viewport.scrollTop -= stepPx
    await new Promise(requestAnimationFrame)
  }
  return (frames * 1000) / (performance.now() - start)
}
