/*
 * Measures how many times longer a folder of 10,000 files takes to open than one of 200. Both are
 * put straight into the test service before the application starts, then opened by turns in one
 * window, so that a slow drift falls on both alike. The median time of the large one is divided by
 * that of the small one.
 */
import type { Page } from 'playwright-core'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { TestServices } from '../../support/services.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'

const fileCounts = { small: 200, large: 10_000 }
const rounds = 21

/** In the real window: from the click on a folder to its first rows in the listing and in the tree. */
export async function* timeLargeFolder(): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    for (const [name, count] of Object.entries(fileCounts)) addFolder(services, name, count)
    const { small, large } = await duringRun(installation.launch(), () =>
      inWindow(installation, async page => {
        await signIn(page, services.trial)
        return openInTurn(page)
      }),
    )
    const name = `a folder of 10,000 files opens in ${large.toFixed(0)} ms, against one of 200`
    yield { name, value: large / small, unit: 'times', goal: { atMost: 1.2 } }
  } finally {
    await installation.remove()
    await services.close()
  }
}

function addFolder({ office, trial }: TestServices, name: string, count: number): void {
  const parentId = office.drive.folders.create(trial.id, { name }).id
  for (let index = 0; index < count; index++) {
    office.drive.uploads.saveFile(trial.id, { name: `sample_${index}.fastq`, bytes: Buffer.from('ACGT'), parentId })
  }
}

async function openInTurn(page: Page): Promise<Record<keyof typeof fileCounts, number>> {
  await page.getByRole('button', { name: '云盘', exact: true }).click()
  const times = { small: [] as number[], large: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    for (const name of ['small', 'large'] as const) {
      const folder = page.locator(`[role=treeitem][title=${name}]`)
      // The root lists just the two folders. Without this wait, rows of the folder opened last
      // could still satisfy the counts in `msToOpen` and end it at once.
      await page.getByText('2 个项目').waitFor()
      times[name].push(await folder.evaluate(msToOpen))
      await folder.press('ArrowLeft')
      await page.locator('.vrd-drive-crumbs button').first().click()
    }
  }
  return { small: median(times.small), large: median(times.large) }
}

/** Runs in the page. */
async function msToOpen(folder: HTMLElement): Promise<number> {
  const count = (selector: string) => document.querySelectorAll(selector).length
  const start = performance.now()
  folder.click()
  // The small folder holds just 200 files, so a higher limit for the tree could keep the loop from
  // ending.
  while (count('.vrd-drive-rows tbody tr') < 50 || count('[role=group] > .vrd-row') < 200) {
    await new Promise(requestAnimationFrame)
  }
  // Animation callbacks run before their frame is painted, so a timer's task follows to let the
  // layout and paint count too.
  await new Promise(resolve => setTimeout(resolve))
  return performance.now() - start
}
