import { setTimeout as sleep } from 'node:timers/promises'
import type { BrowserContext, Page } from 'playwright-core'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'
import { attachToChromium } from '../../support/window/driven-chromium.ts'

interface WindowOptions extends NonNullable<Parameters<typeof attachToChromium>[1]> {
  /** On a busy machine a start takes longer than `untilUndisturbed` allows for. */
  retries?: number
}

/** A driver that attaches during a start would slow down what is measured; the page keeps its times for later. */
export const untilUndisturbed = () => sleep(3000)

/** Does the work in the installation's window, and takes the driver away again. */
export async function inWindow<T>(
  { userData }: Installation,
  work: (page: Page) => Promise<T>,
  { retries = 1200, ...options }: WindowOptions = {},
): Promise<T> {
  const context = await attachWhenUp(userData, options, retries)
  try {
    return await work(context.pages()[0] ?? (await context.waitForEvent('page')))
  } finally {
    await context.browser()?.close()
  }
}

/** Lets a run start undisturbed, does the work and ends the run. */
export async function duringRun<T>({ child, exited }: ApplicationProcess, work: () => Promise<T>): Promise<T> {
  try {
    await untilUndisturbed()
    return await work()
  } finally {
    child.kill()
    await exited
  }
}

/** When the signed-in shell stood, by the clock. */
export async function signedInAt(page: Page): Promise<number> {
  await page.locator('.sidebar-user-entry[aria-haspopup]').waitFor()
  return page.evaluate(
    () => performance.timeOrigin + (performance.getEntriesByName('shell:signed-in')[0]?.startTime ?? Number.NaN),
  )
}

function attachWhenUp(userData: string, options: WindowOptions, retries: number): Promise<BrowserContext> {
  return attachToChromium(userData, options).catch(async error => {
    if (retries === 0) throw error
    await sleep(50)
    return attachWhenUp(userData, options, retries - 1)
  })
}
