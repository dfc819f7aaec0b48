import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { MiB } from '../../lib/pure/sizes.ts'
import { chatUnderFaults } from '../messenger-kills/chat-trial.ts'
import { Colleague } from '../messenger-kills/colleague.ts'
import { sampleFiles, TestMessenger } from '../support/messenger.ts'
import { dropFiles } from '../support/person.ts'
import { type TestAccount, TestServices } from '../support/services.ts'
import { type Figure, median } from './figure.ts'
import { inspectable, longestStretchMs } from './main-thread.ts'

const sentence = 'Compare the weights of the two groups of mice. '
const arrivals = 15

interface Scene {
  services: TestServices
  messenger: TestMessenger
  reader: Colleague
  /** A new friend of the reader, with that many messages. */
  aFriend(
    name: string,
    count: number,
    saidAt?: Parameters<TestMessenger['fill']>[2],
  ): { friend: TestAccount; chat: ReturnType<TestMessenger['direct']> }
}

export default async function* bench(): AsyncIterable<Figure> {
  for (const measure of [arrival, opening, scrollingAndTyping, attaching]) yield* inScene(measure)
  const { direct, group, kills, lostAnswers, outages } = await chatUnderFaults(10 * 60_000, 2)
  const name = `messages that stand once in both windows, after ${kills} kills, ${lostAnswers} lost answers and ${outages} outages`
  yield { name, value: direct + group, unit: '', goal: { atLeast: 1 } }
}

async function* inScene(measure: (scene: Scene) => AsyncIterable<Figure>): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const messenger = new TestMessenger(services)
  const reader = await Colleague.signIn(services, services.trial, inspectable)
  const aFriend: Scene['aFriend'] = (nickname, count, saidAt) => {
    const friend = services.addAccount({ nickname })
    const chat = messenger.direct(services.trial, friend)
    messenger.fill(chat, count, saidAt)
    return { friend, chat }
  }
  try {
    yield* measure({ services, messenger, reader, aFriend })
  } finally {
    await reader.leave()
    await services.close()
  }
}

async function* arrival({ services, messenger, reader, aFriend }: Scene): AsyncIterable<Figure> {
  const { friend, chat } = aFriend('苏禾', 30)
  await reader.open('苏禾')
  const token = services.tokenFor()
  const feed = async (query: string) =>
    (await services.request(`GET /api/v1/collaboration/changes?${query}`, { token })).json()
  const samples = []
  for (let round = 0; round < arrivals; round++) {
    await sleep(1500)
    const { next_cursor } = await feed('wait_seconds=0')
    const heard = feed(`wait_seconds=20&cursor=${encodeURIComponent(next_cursor)}`).then(() => Date.now())
    const shown = reader.page.evaluate(timeOfRow, `第 ${round} 条`)
    await sleep(200)
    messenger.send(chat, friend, `第 ${round} 条`)
    samples.push((await shown) - (await heard))
  }
  yield {
    name: 'a message on screen, after a bare client hears of it',
    value: median(samples),
    unit: 'ms',
    goal: { atMost: 150 },
  }
}

async function* opening({ reader, aFriend }: Scene): AsyncIterable<Figure> {
  // A conversation opens from the cache the second time, so each is opened once.
  const names = Array.from({ length: 3 }, (_, round) => [`短 ${round}`, `长 ${round}`] as const)
  aFriend('先开的', 100)
  for (const [short, long] of names) {
    aFriend(short, 100, number => `${short} ${number === 100 ? '完' : number}`)
    aFriend(long, 100_000, number => `${long} ${number === 100_000 ? '完' : number}`)
  }
  await reader.open('先开的')
  async function timeOpening(name: string): Promise<number> {
    await sleep(2000)
    const shown = reader.page.evaluate(timeOfRow, `${name} 完`)
    const start = await reader.entry(name).evaluate((entry: HTMLElement) => {
      entry.click()
      return Date.now()
    })
    return (await shown) - start
  }
  const ratios = []
  for (const [short, long] of names) ratios.push((await timeOpening(long)) / (await timeOpening(short)))
  yield { name: 'opening 100,000 messages against 100', value: median(ratios), unit: 'times', goal: { atMost: 1.2 } }
}

async function* scrollingAndTyping({ reader, aFriend }: Scene): AsyncIterable<Figure> {
  const { page } = reader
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
    samples.push(((await busyMs()) - start) / sentence.length)
  }
  yield { name: 'a key, with 500 messages loaded', value: median(samples), unit: 'ms', goal: { atMost: 8 } }
}

async function* attaching({ reader, aFriend }: Scene): AsyncIterable<Figure> {
  const { page, installation, run } = reader
  const [path, sizeBytes] = [join(installation.folder, 'reads.bam'), 128 * MiB]
  await writeFile(path, Buffer.alloc(sizeBytes, 'ATGC'))
  aFriend('苏禾', 1)
  await reader.open('苏禾')
  const memoryBytes = async (field: string) =>
    1024 * Number(new RegExp(`${field}:\\s+(\\d+)`).exec(await readFile(`/proc/${run.child.pid}/status`, 'utf8'))?.[1])
  const before = await memoryBytes('VmRSS')
  const attachMs = await longestStretchMs(installation, run, async () => {
    await dropFiles(reader.editor, [path])
    await reader.editor.getByText('reads.bam').waitFor()
    await sleep(5000)
  })
  const grown = ((await memoryBytes('VmHWM')) - before) / sizeBytes
  // It is refused at once, so all that it costs is its way over the bridge.
  const bareMs = await longestStretchMs(installation, run, async () => {
    await page.evaluate(async size => void (await window.desktop.copyText(new Uint8Array(size) as never)), sizeBytes)
  })
  yield {
    name: "attaching 128 MiB: the main thread's longest stretch above a bare call's",
    value: attachMs - bareMs,
    unit: 'ms',
    goal: { atMost: 100 },
  }
  yield { name: "the main process's growth, against the file", value: grown, unit: 'times', goal: { atMost: 4 } }
}

async function heapMb(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage')
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 1e6
}

/** Runs in the page: the time of the frame that first shows a row with this text. */
function timeOfRow(text: string): Promise<number> {
  return new Promise(resolve => {
    const observer = new MutationObserver(() => {
      if (![...document.querySelectorAll('.collaboration-text')].some(row => row.textContent === text)) return
      observer.disconnect()
      requestAnimationFrame(() => resolve(Date.now()))
    })
    observer.observe(document.body, { childList: true, subtree: true })
  })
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
    const expected = read.place + top - stream.scrollTop
    read = await asPainted(() => {
      if (!read.text?.isConnected || Math.abs(topOf(read.text) - expected) > 2) counts.jumps++
      return reading()
    })
  }
  return counts
}
