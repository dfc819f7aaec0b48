// The part of `files.bench.ts` that needs the running application.

import { mkdir, open, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { goodFiles, openDamagedFiles } from '../../support/samples/damaged-files.ts'
import { makeFasta, makeGenbank, randomBases } from '../../support/samples/sequence-files.ts'
import { TestServices } from '../../support/services.ts'
import { attachToChromium } from '../../support/window/driven-chromium.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { startTask } from '../measuring/in-a-task.ts'
import { processMemoryMb } from '../measuring/process-costs.ts'
import { inWindow } from '../measuring/runs.ts'

const million = 1_000_000
const undisturbedMs = 10_000
/** It stands once, at the very end, so the search must pass everything. */
const query = 'GATTACAGATTACAGATTAC'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const row = (page: Page, path: string) => page.locator(`[data-file-path="${path}"]`)

/**
 * The order matters: the genome is timed between short visits to the window, and only then does
 * the driver attach for good, for the steps that need it throughout.
 */
export async function* timePreviews(): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    const folder = join(installation.folder, 'project')
    await writeProject(folder)
    installation.launch()
    // Lets the work of starting up settle before the driver first connects.
    await sleep(undisturbedMs)
    await inWindow(installation, async page => {
      await signIn(page, services.trial)
      await showFiles(page, installation.folder)
    })
    yield* timeGenome(installation)
    const context = await attachToChromium(installation.userData)
    // Right after attaching, the window may not be listed as a page yet.
    const page = context.pages()[0] ?? (await context.waitForEvent('page'))
    yield* timeLargeFasta(page)
    yield* surviveDamage(page, installation, folder)
  } finally {
    await installation.remove()
    await services.close()
  }
}

async function showFiles(page: Page, folder: string): Promise<void> {
  // This makes the project folder if need be and leaves what is in it, so the samples written
  // before the launch are there to be shown.
  await startTask(page, folder)
  await button(page, '文件').click()
  await button(page, '折叠对话').click()
  await row(page, 'genome.gb').waitFor()
}

async function writeProject(folder: string): Promise<void> {
  // Without `recursive` this fails if the folder exists, so it must come before `startTask`.
  await mkdir(folder)
  for (const [name, bytes] of Object.entries(await goodFiles())) await writeFile(join(folder, name), bytes)
  // As dense as a bacterium's, which is more than the header may hold.
  const features = Array.from({ length: 4500 }, (_, index) => {
    // Genes of 900 bases with gaps of 200: the first is 1..900, the second 1101..2000, and the
    // last ends at 4,949,800, within the 5 million bases.
    const location = `${index * 1100 + 1}..${index * 1100 + 900}`
    return ['CDS', location, `/gene="g${index}"`, '/translation="M', ...Array(8).fill('K'.repeat(58)), 'V"']
  })
  await writeFile(join(folder, 'genome.gb'), makeGenbank({ residues: randomBases(5 * million), features }))

  // With an empty name the header is just `>` and a line break. Cutting it off leaves bare
  // sequence lines, which every record below reuses, so the random bases are made only once.
  const lines = makeFasta('', randomBases(million)).slice('>\n'.length)
  // Writes piece by piece, so that a file of 1 GB never has to be in memory as a whole. The sync
  // keeps its writing to disk from running on into the measurements.
  const write = async (name: string, count: number, piece: (index: number) => string) => {
    const file = await open(join(folder, name), 'w')
    for (let index = 0; index < count; index++) await file.write(piece(index))
    await file.sync()
    await file.close()
  }
  await write('contigs.fna', 1000, index => `>contig_${index} assembled\n${lines}`)
  // Piece 0 is the header, pieces 1 to 200 hold a million bases each, and piece 201 is the query.
  await write('chromosome.fna', 202, index => ({ 0: '>chr1\n', 201: query })[index] ?? lines)
}

/** The driver is told of every frame on the bridge, which for 2,000 annotations is a long stretch of its own. */
async function* timeGenome(installation: Installation): AsyncIterable<Figure> {
  // Both functions go into the script as source text, so neither can use anything from this
  // module, and one is handed to the other as an argument. The timer lets `evaluate` return at
  // once, which leaves two seconds for the driver to be gone before the first click. The promise
  // stays on `window` for the second visit.
  const script = `void setTimeout(() => { window.genomeTimes = (${pageThroughGenome})(${msFromClick}) }, 2000)`
  await inWindow(installation, page => page.evaluate(script))
  await sleep(undisturbedMs)
  // The value is a promise, so `evaluate` waits if the paging is still going on, and a failure in
  // it surfaces here.
  const { firstMs, nextMs, longest } = await inWindow(installation, page =>
    page.evaluate<Awaited<ReturnType<typeof pageThroughGenome>>>('genomeTimes'),
  )
  yield {
    name: 'a GenBank record of 5 million bases: first window',
    value: firstMs,
    unit: 'ms',
    goal: { atMost: 1000 },
  }
  yield { name: 'its next window', value: median(nextMs), unit: 'ms', goal: { atMost: 300 } }
  yield { name: 'longest stretch of the window, if over 50 ms', value: longest, unit: 'ms', goal: { atMost: 50 } }
}

async function* timeLargeFasta(page: Page): AsyncIterable<Figure> {
  // The click on the row only brings up the question whether to open the file. Timing starts with
  // the click on its button.
  const confirm = async (name: string) => {
    await row(page, name).click()
    return button(page, '确定打开').evaluate(msFromClick, { selector: '[data-sequence-ready]' })
  }
  const firstMs = await confirm('contigs.fna')
  yield { name: 'a FASTA of 1 GB: first of 1,000 records', value: firstMs, unit: 'ms', goal: { atMost: 1000 } }

  await confirm('chromosome.fna')
  await page.getByRole('textbox', { name: '搜索当前序列' }).fill(query)
  // The match is counted first, and its window loaded afterwards.
  const searchMs = await button(page, '精确搜索当前记录').evaluate(msFromClick, {
    selector: '.vrd-seq-search > span',
    text: '1/1',
  })
  // Megabytes over seconds: 800 ms gives 250 MB/s. This is a rate, so the goal is a lower limit.
  yield { name: 'search in a record of 200 MB', value: 200 / (searchMs / 1000), unit: 'MB/s', goal: { atLeast: 200 } }
}

async function* surviveDamage(page: Page, installation: Installation, folder: string): AsyncIterable<Figure> {
  const uncaught: string[] = []
  page.on('pageerror', error => uncaught.push(error.message))
  // Seeds 0 to 499 come first and 500 to 4999 after them, so no file is tried twice. Memory is
  // first read in between, which leaves what the early files load for good out of the growth.
  const first = await openDamagedFiles(page, folder, { count: 500 })
  const warmMb = await residentMb(installation)
  const rest = await openDamagedFiles(page, folder, { firstSeed: 500, count: 4500 })
  const faults = [...first.faults, ...rest.faults, ...uncaught]
  for (const fault of faults) console.log(fault)
  const name = `faults with 5,000 damaged files, of which ${first.opened + rest.opened} opened`
  yield { name, value: faults.length, unit: '', goal: { atMost: 0 } }
  const growthMb = (await residentMb(installation)) - warmMb
  yield { name: 'growth of all processes after the first 500', value: growthMb, unit: 'MB', goal: { atMost: 300 } }
}

/** Runs in the page. */
async function msFromClick(control: Element | null, { selector = '', text = '' }): Promise<number> {
  const start = performance.now()
  control?.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  // A missing element gives `undefined`, which keeps the loop going. With the default empty text,
  // the element's presence alone ends it.
  while (!document.querySelector(selector)?.textContent.includes(text)) {
    if (performance.now() - start > 40_000) throw new Error(`${selector} didn't appear`)
    await new Promise(resolve => setTimeout(resolve, 4))
  }
  return performance.now() - start
}

/** Runs in the page. */
async function pageThroughGenome(time: typeof msFromClick) {
  // The zero is the result if no long task is seen, as `Math.max` of nothing would be minus
  // infinity.
  const stretches = [0]
  const observer = new PerformanceObserver(list => stretches.push(...list.getEntries().map(task => task.duration)))
  observer.observe({ type: 'longtask' })
  const ready = '[data-sequence-ready]'
  const firstMs = await time(document.querySelector('[data-file-path="genome.gb"]'), { selector: ready })
  const nextMs = []
  for (let round = 1; round <= 5; round++) {
    // The start position tells the new window from the old one, which is marked ready too: round 1
    // waits for 10001, round 5 for 50001.
    const selector = `${ready}:has(input[value="${round * 10_000 + 1}"])`
    nextMs.push(await time(document.querySelector('[aria-label="下一区间"]'), { selector }))
  }
  observer.disconnect()
  return { firstMs, nextMs, longest: Math.max(...stretches) }
}

async function residentMb(installation: Installation): Promise<number> {
  let megabytes = 0
  // A process may end while it is looked at.
  for (const { pid } of await installation.processes()) {
    // A process that has gone counts as zero instead of failing the whole sum.
    megabytes += await processMemoryMb(pid, 'VmRSS').catch(() => 0)
  }
  return megabytes
}
