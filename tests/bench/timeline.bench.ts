/*
 * Measures how the conversation view copes with size: a long answer that streams in, a
 * conversation of 5,000 items, and a stored one opened by a click. The first two use a window each
 * in one browser and push made-up states into it through the workspace's manager. The third runs
 * only after that browser has closed, so it doesn't share the machine with it. Most figures are
 * ratios or differences to a small case, which takes out much of the machine's speed.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { aConversation, anItem, aUserMessage } from '../../common/conversation/conversation.fixture.ts'
import type { ConversationState } from '../../common/conversation/index.ts'
import { aLongConversation, paragraph } from '../../renderer/workspace/conversation/long-conversation.fixture.ts'
import { installedChromium } from '../support/window/driven-chromium.ts'
import { type Figure, median } from './measuring/figure.ts'
import { MeasuredWindow } from './measuring/measured-window.ts'
import { withStoredSessions } from './measuring/opened-sessions.ts'

const rounds = 7
const answerLength = 200_000
/**
 * At this rate the 200,000 characters take about four seconds.
 */
const charactersPerMs = 50
const scrollPxPerFrame = 200
const lastWords = '回答到此结束'
const section = `## 结果\n\n${paragraph.repeat(4)}| 基因 | log2FC |\n|---|---:|\n| *Cidea* | 5.82 |\n\n- 质控\n- 比对\n\n`
/**
 * Rounded up to whole sections, so the text is at least `answerLength` long before the last words.
 * They stand only at its very end, and seeing them means that all of it was drawn.
 */
const answer = `${section.repeat(Math.ceil(answerLength / section.length))}${lastWords}`

export default async function* bench(): AsyncIterable<Figure> {
  const browser = await chromium.launch({ executablePath: installedChromium() })
  try {
    yield* longAnswer(await MeasuredWindow.onWorkspace(browser))
    yield* longConversation(await MeasuredWindow.onWorkspace(browser))
  } finally {
    await browser.close()
  }
  yield await fromTheClick()
}

async function* longAnswer(workspace: MeasuredWindow): AsyncIterable<Figure> {
  const onceMs = []
  for (let round = 0; round < 3; round++) {
    const state = withAnswer(answer, 'completed')
    // A new name each round, so the answer is drawn from scratch every time and not taken from an
    // earlier one.
    onceMs.push(await workspace.workMs(() => workspace.show(`once${round}`, state, lastWords)))
    // Leaves the session open that the stream will continue, so switching to it isn't part of the
    // streamed work.
    await workspace.show('streamed', withAnswer('正在读取', 'inProgress'), '正在读取')
  }
  const stretches = await workspace.watchStretches()
  const streamedMs = await workspace.workMs(() => stream(workspace))
  const long = await stretches()
  yield { name: 'a long answer streams: stretches over 50 ms', value: long.length, unit: '', goal: { atMost: 0 } }
  yield {
    name: `its work, against the ${Math.round(median(onceMs))} ms of drawing it once`,
    value: streamedMs / median(onceMs),
    unit: 'times',
    goal: { atMost: 3 },
  }
}

async function* longConversation(workspace: MeasuredWindow): AsyncIterable<Figure> {
  // Both end in the same turns, so the same is on the screen.
  const showSmall = () => workspace.show('small', aLongConversation(5, 496), '第 500 个结论')
  const showLarge = () => workspace.show('large', aLongConversation(500), '第 500 个结论')
  await showSmall()
  // Taken with the small conversation on screen, as at the end, so the difference is what the
  // large one left behind.
  const heapBefore = await workspace.heapBytes()

  const largeMs = [] as number[]
  const smallMs = [] as number[]
  for (let round = 0; round < rounds; round++) {
    for (const [times, showOne] of [
      [largeMs, showLarge],
      [smallMs, showSmall],
    ] as const) {
      // Each drawing starts from the same short conversation, so neither size profits from what
      // was shown before it.
      await workspace.show('between', withAnswer('另一个会话', 'completed'), '另一个会话')
      times.push(await showOne())
    }
  }
  yield {
    name: `5,000 items drawn, against the ${Math.round(median(smallMs))} ms of 50`,
    value: median(largeMs) / median(smallMs),
    unit: 'times',
    goal: { atMost: 1.2 },
  }

  // The rounds ended with the small one, so the large one has to be shown again before scrolling.
  await showLarge()
  const value = await workspace.page.locator('.vrd-message-scroll').evaluate(framesPerSecond, scrollPxPerFrame)
  yield { name: 'scrolling them from end to end', value: Math.round(value), unit: 'frames/s', goal: { atLeast: 60 } }

  await showSmall()
  const keptBytes = (await workspace.heapBytes()) - heapBefore
  yield { name: 'heap kept after leaving them', value: keptBytes / 1e6, unit: 'MB', goal: { atMost: 10 } }
}

async function fromTheClick(): Promise<Figure> {
  // The large one goes first, so that a warmer page can't flatter it.
  const times = await withStoredSessions(3, async open => ({ large: await open('large'), small: await open('small') }))
  const smallMs = median(times.map(({ small }) => small))
  return {
    name: `5,000 stored items from the click, later than the ${Math.round(smallMs)} ms of 50`,
    value: median(times.map(({ large }) => large)) - smallMs,
    unit: 'ms',
    goal: { atMost: 500 },
  }
}

function withAnswer(text: string, status: 'inProgress' | 'completed'): ConversationState {
  const items = [aUserMessage(), anItem({ text, status })]
  // Only a running conversation names its turn, and the status of the item has to agree with that
  // of the whole.
  return aConversation(status === 'completed' ? { status, items } : { status: 'running', turnId: 't1', items })
}

async function stream(workspace: MeasuredWindow): Promise<void> {
  const start = performance.now()
  // The length follows the clock, not the number of pushes: after one second it is 50,000, however
  // many pushes there were. A slow push therefore makes the next piece longer and doesn't stretch
  // the stream.
  for (let length = 0; length < answer.length; length = (performance.now() - start) * charactersPerMs) {
    // The cut at `answerLength` keeps the last words out of every streamed piece. They come only
    // with the completed answer, so waiting for them can't end too soon.
    workspace.manager.fields.state = withAnswer(answer.slice(0, Math.min(length, answerLength)), 'inProgress')
    workspace.manager.announce()
    // The page reads a new view at most every 80 ms. A push for every piece would only measure the driver.
    await sleep(20)
  }
  await workspace.show('streamed', withAnswer(answer, 'completed'), lastWords)
}

/** Runs in the page, so it can use nothing else of this file. */
async function framesPerSecond(viewport: Element, stepPx: number): Promise<number> {
  // The frame's timestamp and `performance.now()` count from the same origin, so they can be
  // subtracted below.
  const start = await new Promise(requestAnimationFrame)
  let frames = 0
  // Goes upwards from where the view stands, one step a frame, until the browser stops it at 0.
  // 100,000 px are 500 frames, and in 8 seconds that is 62.5 a second. A view already at the top
  // gives 0.
  for (; viewport.scrollTop > 0; frames++) {
    viewport.scrollTop -= stepPx
    await new Promise(requestAnimationFrame)
  }
  return (frames * 1000) / (performance.now() - start)
}
