// The part of `files.bench.ts` that needs the running application.

import { mkdir, open, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { goodFiles, openDamagedFiles } from '../support/damaged-files.ts'
import { openFile, showFilesOf } from '../support/files-journey.ts'
import { Installation } from '../support/installation.ts'
import { Journey } from '../support/journey.ts'
import { signIn } from '../support/person.ts'
import { makeFasta, makeGenbank, randomBases } from '../support/sequence-files.ts'
import { TestServices } from '../support/services.ts'
import { type Figure, median } from './figure.ts'

const million = 1_000_000
const rounds = 5
/** It stands once, at the very end, so the search must pass everything. */
const query = 'GATTACAGATTACAGATTAC'

/**
 * The parts share one application and one project folder, and run strictly in turn, so no part is
 * timed while another is at work. The damaged files come last, and their fault count takes in the
 * problems of the journey as well.
 */
export async function* timePreviews(): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    const folder = join(installation.folder, 'project')
    await writeProject(folder)
    const journey = new Journey(installation, services)
    await journey.start()
    await signIn(journey.page, services.trial)
    await showFilesOf(journey, folder)
    yield* timeGenome(journey)
    yield* timeLargeFasta(journey)
    yield* surviveDamage(journey, folder)
    await journey.page.context().browser()?.close()
  } finally {
    // This also runs when the caller stops reading the figures early, since that ends the
    // generator through its `finally`.
    await installation.remove()
    await services.close()
  }
}

/**
 * Writes the whole project before the application starts, so that creating the large files does
 * not disturb the timings.
 */
async function writeProject(folder: string): Promise<void> {
  await mkdir(folder)
  for (const [name, bytes] of Object.entries(await goodFiles())) await writeFile(join(folder, name), bytes)
  // As dense as a bacterium's, which is more than the header may hold.
  const features = Array.from({ length: 4500 }, (_, index) => {
    // Gene 0 covers 1..900 and gene 1 covers 1101..2000. The last one, 4499, ends at 4,949,800 and
    // so stays within the 5 million bases.
    const location = `${index * 1100 + 1}..${index * 1100 + 900}`
    return ['CDS', location, `/gene="g${index}"`, '/translation="M', ...Array(8).fill('K'.repeat(58)), 'V"']
  })
  await writeFile(join(folder, 'genome.gb'), makeGenbank({ residues: randomBases(5 * million), features }))

  // The header line is cut off. What remains are bare sequence lines, which can be repeated behind
  // any header.
  const lines = makeFasta('', randomBases(million)).slice('>\n'.length)
  // Writes piece by piece, so that a file of a gigabyte need not be built in memory first.
  const write = async (name: string, count: number, piece: (index: number) => string) => {
    const file = await open(join(folder, name), 'w')
    for (let index = 0; index < count; index++) await file.write(piece(index))
    // Forces the data to disk now, so that the system does not write it out during the
    // measurements.
    await file.sync()
    await file.close()
  }
  // A thousand records of a million bases each make up the gigabyte.
  await write('contigs.fna', 1000, index => `>contig_${index} assembled\n${lines}`)
  // Piece 0 is the header and piece 201 the query. The 200 pieces between them fall through to the
  // million bases, which makes one record of about 200 MB.
  await write('chromosome.fna', 202, index => ({ 0: '>chr1\n', 201: query })[index] ?? lines)
}

async function* timeGenome(journey: Journey): AsyncIterable<Figure> {
  const { page } = journey
  const row = page.locator('[data-file-path="genome.gb"]')
  await row.waitFor()
  // Has to be in place before the click, since the observer reports only the long tasks that come
  // after it.
  const stretches = await watchStretches(page)
  const firstMs = await msFromClick(row, '[data-sequence-ready]')
  const nextMs = []
  for (let round = 1; round <= rounds; round++) {
    // The windows begin at 10,001, then 20,001 and so on. Asking for the new start keeps the
    // window that is still shown from ending the measurement at once.
    const loaded = `[data-sequence-ready]:has(input[value="${round * 10_000 + 1}"])`
    nextMs.push(await msFromClick(journey.control('button', '下一区间'), loaded))
  }
  // The 0 covers a list without long tasks, for which `Math.max` would give -Infinity.
  const longest = Math.max(0, ...(await stretches.jsonValue()))
  yield {
    name: 'a GenBank record of 5 million bases: first window',
    value: firstMs,
    unit: 'ms',
    goal: { atMost: 1000 },
  }
  yield { name: 'its next window', value: median(nextMs), unit: 'ms', goal: { atMost: 300 } }
  yield { name: 'longest stretch of the window, if over 50 ms', value: longest, unit: 'ms', goal: { atMost: 50 } }
}

async function* timeLargeFasta(journey: Journey): AsyncIterable<Figure> {
  const confirm = async (name: string) => {
    await openFile(journey, name)
    // Only the confirming click is timed, not the steps in the file list that lead up to it.
    return msFromClick(journey.control('button', '确定打开'), '[data-sequence-ready]')
  }
  const firstMs = await confirm('contigs.fna')
  yield { name: 'a FASTA of 1 GB: first of 1,000 records', value: firstMs, unit: 'ms', goal: { atMost: 1000 } }

  await confirm('chromosome.fna')
  await journey.control('textbox', '搜索当前序列').fill(query)
  // The match is counted first, and its window loaded afterwards.
  const searchMs = await msFromClick(journey.control('button', '精确搜索当前记录'), '.vrd-seq-search > span', '1/1')
  // A search of 800 ms gives 200 / 0.8 = 250 MB/s, which meets the goal.
  yield { name: 'search in a record of 200 MB', value: 200 / (searchMs / 1000), unit: 'MB/s', goal: { atLeast: 200 } }
}

async function* surviveDamage(journey: Journey, folder: string): AsyncIterable<Figure> {
  const first = await openDamagedFiles(journey.page, folder, { count: 500 })
  // Taken after 500 files, so that memory needed once for loading code and filling caches does not
  // count as growth.
  const warmMb = await residentMb(journey.installation)
  const rest = await openDamagedFiles(journey.page, folder, { firstSeed: 500, count: 4500 })
  const faults = [...first.faults, ...rest.faults, ...journey.problems]
  for (const fault of faults) console.log(fault)
  const name = `faults with 5,000 damaged files, of which ${first.opened + rest.opened} opened`
  yield { name, value: faults.length, unit: '', goal: { atMost: 0 } }
  const growthMb = (await residentMb(journey.installation)) - warmMb
  yield { name: 'growth of all processes after the first 500', value: growthMb, unit: 'MB', goal: { atMost: 300 } }
}

/** Timed in the page, without the driver's delays. */
function msFromClick(control: Locator, selector: string, text = ''): Promise<number> {
  return control.evaluate(
    async (element: HTMLElement, { selector, text }) => {
      const start = performance.now()
      element.click()
      // While the element is missing, `?.` gives undefined and the loop goes on. With a text, the
      // element must also contain it.
      while (!document.querySelector(selector)?.textContent.includes(text)) {
        if (performance.now() - start > 40_000) throw new Error(`${selector} didn't appear`)
        // The pause hands the thread back to the page so that it can do its work. It also makes
        // the time coarse by some 4 ms.
        await new Promise(resolve => setTimeout(resolve, 4))
      }
      return performance.now() - start
    },
    { selector, text },
  )
}

function watchStretches(page: Page) {
  // The handle refers to the live array in the page, which the observer keeps filling. `jsonValue`
  // copies it out once the steps are done.
  return page.evaluateHandle(() => {
    const durations: number[] = []
    const observer = new PerformanceObserver(list => durations.push(...list.getEntries().map(task => task.duration)))
    observer.observe({ type: 'longtask' })
    return durations
  })
}

/**
 * Memory shared between processes is counted in each of them, so the sum is too high as an
 * absolute value and serves only for comparing two moments.
 */
async function residentMb(installation: Installation): Promise<number> {
  let kilobytes = 0
  for (const { pid } of await installation.processes()) {
    // A process may end while it is looked at.
    const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
    // `VmRSS:  204800 kB` adds 204,800, which is 204.8 MB in the result. A process that has ended
    // adds 0.
    kilobytes += Number(/^VmRSS:\s*(\d+)/m.exec(status)?.[1] ?? 0)
  }
  return kilobytes / 1000
}
