/*
 * Times how long a stored session takes to open in the running application, from the click on its
 * row to its last answer. A first run signs in and creates a project, and the conversations are
 * then written straight into the store which that run has left. After that, each run launches the
 * application anew, opens one session to warm up and hands the caller a function that opens the
 * others. The order can't change: there is no store to find before the first run.
 */
import { mkdir, readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { historyFile } from '../../../runtime/store/schema.ts'
import { Installation } from '../../support/installation.ts'
import { createProject, signIn } from '../../support/person.ts'
import { itemsPerOldTurn, writeOldConversation } from '../../support/runtime/old-conversation.ts'
import { TestServices } from '../../support/services.ts'
import { msUntilAnswer } from './measured-window.ts'
import { duringRun, inWindow } from './runs.ts'

/** By their numbers of items. */
const sizes = { first: 25, small: 50, large: 5000 }

/** Clicks the session's row, and returns the time from then to its last answer in place. */
type OpenSession = (name: 'small' | 'large') => Promise<number>

/** Does the work in several runs of the real application, which has stored the sessions and opened another one. */
export async function withStoredSessions<T>(runs: number, work: (open: OpenSession) => Promise<T>): Promise<T[]> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  const inNewRun = <Result>(inPage: (page: Page) => Promise<Result>) =>
    duringRun(installation.launch(), () => inWindow(installation, inPage))
  try {
    const cwd = join(installation.folder, 'rna-seq')
    await mkdir(cwd)
    // The conversations below are written for this project, so its id has to come from the
    // application. The run has ended by the time the store is written to.
    const projectId = await inNewRun(async page => {
      await signIn(page, services.trial)
      await createProject(page, cwd)
      return readProjectId(page)
    })
    const home = await findRuntimeHome(installation.userData)
    for (const [name, items] of Object.entries(sizes)) {
      // The sizes have to be multiples of itemsPerOldTurn, or the number of turns would be a
      // fraction.
      await writeOldConversation({ home, cwd, projectId, name, turns: items / itemsPerOldTurn })
    }

    const results = []
    for (let run = 0; run < runs; run++) {
      const result = await inNewRun(async page => {
        await page.locator('.vrd-project-twist').waitFor()
        for (const twist of await page.locator('.vrd-project-twist[aria-expanded="false"]').all()) await twist.click()
        // The caller can't ask for this session, so whatever only a first opening costs stays out
        // of the results.
        await msToOpen(page, 'first')
        return work(name => msToOpen(page, name))
      })
      results.push(result)
    }
    return results
  } finally {
    await installation.remove()
    await services.close()
  }
}

async function readProjectId(page: Page): Promise<string> {
  const result = await page.evaluate(() => window.desktop.workbench({ kind: 'snapshot' }))
  if (!result.ok || !result.value.projectId) throw new Error(`No project was created: ${JSON.stringify(result)}`)
  return result.value.projectId
}

async function findRuntimeHome(userData: string): Promise<string> {
  // The paths found are relative to userData, which is why the folder is joined to it again.
  const store = (await readdir(userData, { recursive: true })).find(path => basename(path) === historyFile)
  if (!store) throw new Error('The runtime has left no store')
  return join(userData, dirname(store))
}

async function msToOpen(page: Page, name: keyof typeof sizes): Promise<number> {
  const row = page.locator('.vrd-session-entry', { hasText: name })
  await row.waitFor()
  // What the session before still reads in the background isn't this one's cost.
  await page.waitForTimeout(1000)
  // The text depends on the number of turns modulo 10. If a turn had 5 items, 25 items would make
  // 5 turns and the text would start with 94.5%.
  const endOfLastTable = `94.${(sizes[name] / itemsPerOldTurn) % 10}%比对率91.2%`
  return msUntilAnswer(page, endOfLastTable, () =>
    row.evaluate((button: HTMLElement) => {
      // Mark and click happen in one call in the page, so the driver's way there isn't counted.
      performance.mark('start')
      button.click()
    }),
  )
}
