/*
 * Scrolls back through a long conversation and then types into its editor, in one and the same
 * window. The order matters, as the heap is compared across the scrolling, and the typing is timed
 * on the page as the scrolling left it. scrollBackTo is sent to the page as source text, so it can
 * use nothing from outside its own body.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { sampleFiles } from '../../support/services/messenger.ts'
import { type Figure, median } from '../measuring/figure.ts'
import type { Scene } from './scene.ts'

const sentence = 'Compare the weights of the two groups of mice. '

export async function* scrollingAndTyping({ reader, aFriend }: Scene): AsyncIterable<Figure> {
  const { page } = reader
  // One message in twenty is a picture, between 200 and 380 high: number 25 gets 200 + 4 * 30 =
  // 320.
  aFriend('苏禾', 2100, number =>
    number % 20 === 5 ? sampleFiles.gelPicture('凝胶.png', number, [320, 200 + (number % 7) * 30]) : `消息 ${number}`,
  )
  await reader.open('苏禾')
  await sleep(3000)
  const before = await heapMb(page)
  const { jumps, stretches } = await reader.stream.evaluate(scrollBackTo, '消息 100')
  yield {
    name: 'jumps of the row being read, back through 2,000 messages',
    value: jumps,
    unit: '',
    goal: { atMost: 0 },
  }
  yield { name: 'stretches over 50 ms meanwhile', value: stretches, unit: '', goal: { atMost: 0 } }
  await sleep(30_000)
  yield { name: "the page's heap 30 s later", value: (await heapMb(page)) - before, unit: 'MB', goal: { atMost: 20 } }

  await reader.editor.click()
  const session = await page.context().newCDPSession(page)
  // Thread ticks leave out the time in which the thread waits for a processor, so other load
  // disturbs the figure less.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const busyMs = async () =>
    1000 *
    ((await session.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')?.value ??
      Number.NaN)
  const samples = []
  for (let round = 0; round < 3; round++) {
    await sleep(2500)
    const start = await busyMs()
    await page.keyboard.type(sentence, { delay: 80 })
    // The counter only grows, so the difference belongs to this round: 188 ms over the 47
    // characters is 4 ms a key.
    samples.push(((await busyMs()) - start) / sentence.length)
  }
  yield { name: 'a key, with 500 messages loaded', value: median(samples), unit: 'ms', goal: { atMost: 8 } }
}

async function heapMb(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage')
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 1e6
}

/** Runs in the page. After each step the text at the top of the view must have moved by that step and no more. */
async function scrollBackTo(stream: HTMLElement, lastText: string) {
  const counts = { jumps: 0, stretches: 0 }
  new PerformanceObserver(tasks => {
    counts.stretches += tasks.getEntries().length
  }).observe({ type: 'longtask' })
  const texts = () => [...stream.querySelectorAll('.collaboration-text')]
  const topOf = (element: Element | undefined) => element?.getBoundingClientRect().top ?? Number.NaN
  // Between two frames a picture may have grown that the list makes up for before anything is painted. The newest
  // observer of sizes is called last in a frame, so it sees what the reader will.
  const asPainted = <Seen>(look: () => Seen) =>
    new Promise<Seen>(resolve => {
      const observer = new ResizeObserver(() => {
        observer.disconnect()
        // The look is taken here, within the frame; only its result waits for the timeout, so the
        // next step doesn't start inside this callback.
        setTimeout(resolve, 0, look())
      })
      observer.observe(stream)
    })
  const reading = () => {
    const text = texts().find(text => topOf(text) > topOf(stream))
    return { text, place: topOf(text) }
  }
  let read = await asPainted(reading)
  while (!texts().some(text => text.textContent === lastText)) {
    const top = stream.scrollTop
    stream.scrollTop -= 150
    // Uses the step really made, which is shorter than 150 at the top. From 1000 to 850, a text at
    // 40 is expected at 190.
    const expected = read.place + top - stream.scrollTop
    read = await asPainted(() => {
      // A text that has been taken out of the page counts as a jump too.
      if (!read.text?.isConnected || Math.abs(topOf(read.text) - expected) > 2) counts.jumps++
      return reading()
    })
  }
  return counts
}
