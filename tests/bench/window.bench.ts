/*
 * Measures the compressed size of the first page's script, the work of clicks, and the time from
 * first paint to the shell. The size comes from out/renderer, which has to be built beforehand.
 * The other figures come from one installation that inNewRun launches afresh for each piece of
 * work. Its first run signs in, and the later starts rely on that to reach the signed-in shell.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { allSamples } from '../../services/trial-account.ts'
import { Installation } from '../support/installation.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { TestServices } from '../support/services.ts'
import { type Figure, median } from './measuring/figure.ts'
import { duringRun, inWindow } from './measuring/runs.ts'

const starts = 5
const clickRounds = 10

export default async function* bench(): AsyncIterable<Figure> {
  yield {
    name: 'script of the first page, compressed',
    value: firstScriptBytes() / 1000,
    unit: 'kB',
    goal: { atMost: 250 },
  }

  const services = await TestServices.start({ samples: allSamples })
  const installation = await Installation.create({ serviceOrigin: services.origin })
  const inNewRun = <T>(work: (page: Page) => Promise<T>) =>
    duringRun(installation.launch(), () => inWindow(installation, work))
  try {
    const clicks = await inNewRun(async page => {
      await signIn(page, services.trial)
      const rail = await clickWorkMs(page, ['云盘', '协作', '计划', '新建任务'])
      await chooseFromAccountMenu(page, '我的账户')
      // The second name is clicked only to leave the configuration, so that each click on the
      // first opens it again. Only the opening is measured.
      return { rail, settings: await clickWorkMs(page, ['配置', '账户'], '配置') }
    })
    yield { name: 'a click in the rail', value: clicks.rail, unit: 'ms', goal: { atMost: 16 } }
    yield { name: 'opening the configuration', value: clicks.settings, unit: 'ms', goal: { atMost: 16 } }

    const times = []
    for (let start = 0; start < starts; start++) times.push(await inNewRun(afterFirstPaintMs))
    yield {
      name: 'first paint to a usable shell',
      value: median(times.map(time => time.shell)),
      unit: 'ms',
      goal: { atMost: 300 },
    }
    yield {
      name: 'first paint to the signed-in shell',
      value: median(times.map(time => time.signedIn)),
      unit: 'ms',
      goal: { atMost: 300 },
    }
  } finally {
    await installation.remove()
    await services.close()
  }
}

/** All that the page names itself, but for the catalogues. */
function firstScriptBytes(): number {
  // The lookahead leaves out files whose names begin with catalogues-.
  const scripts = readFileSync('out/renderer/index.html', 'utf8').match(/assets\/(?!catalogues-)[^"]+\.js/g)
  if (!scripts) throw new Error('The page names no script')
  // Each file is compressed by itself, and the sum is in bytes; the caller divides by 1000 for kB.
  return scripts.reduce((sum, path) => sum + gzipSync(readFileSync(join('out/renderer', path))).length, 0)
}

async function afterFirstPaintMs(page: Page) {
  // The entries are read just once, so this wait has to come first. A mark that is still absent
  // would turn the figure into NaN.
  await page.locator('.sidebar-user-entry[aria-haspopup]').waitFor()
  return page.evaluate(() => {
    const timeOf = (prefix: string) =>
      performance.getEntries().find(({ name }) => name.startsWith(prefix))?.startTime ?? Number.NaN
    // A mark at 310 ms after a first paint at 120 gives 190; one that precedes the paint gives 0.
    const since = (prefix: string) => Math.max(0, timeOf(prefix) - timeOf('first-paint'))
    return { shell: since('shell:'), signedIn: since('shell:signed-in') }
  })
}

/** Clicks the buttons in turn. Measures from a click to the end of the frame that shows its page. */
async function clickWorkMs(page: Page, names: string[], measured?: string): Promise<number> {
  const samples = []
  // Four names make 40 clicks. Repeating the whole list, not each name, makes every click change
  // the page.
  for (const name of Array.from({ length: clickRounds }, () => names).flat()) {
    const workMs = await page
      .getByRole('button', { name: new RegExp(`^${name}`) })
      .evaluate(async (button: HTMLElement) => {
        // Starting in a frame's callback puts the click before that frame's layout and paint, so
        // their work is included.
        await new Promise(requestAnimationFrame)
        const start = performance.now()
        button.click()
        // A task that is queued during a frame runs when the frame has been painted.
        await scheduler.postTask(() => {}, { priority: 'user-blocking' })
        if (button.ariaCurrent !== 'page') throw new Error('The page did not change within the frame')
        return performance.now() - start
      })
    if (!measured || name === measured) samples.push(workMs)
  }
  return median(samples)
}
