import { setTimeout as sleep } from 'node:timers/promises'
import type { BrowserContext, Page } from 'playwright-core'
import { attachToChromium } from '../../support/driven-chromium.ts'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'

type AttachOptions = Parameters<typeof attachToChromium>[1]

/** A driver that attaches during a start would slow down what is measured; the page keeps its times for later. */
export const untilUndisturbed = () => sleep(3000)

/** Does the work in the installation's window, and takes the driver away again. */
export async function inWindow<T>(
  { userData }: Installation,
  work: (page: Page) => Promise<T>,
  options?: AttachOptions,
): Promise<T> {
  const context = await attachWhenUp(userData, options)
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

/** On a busy machine a start takes longer than `untilUndisturbed` allows for. */
function attachWhenUp(userData: string, options?: AttachOptions, triesLeft = 1200): Promise<BrowserContext> {
  return attachToChromium(userData, options).catch(async error => {
    if (triesLeft === 0) throw error
    await sleep(50)
    return attachWhenUp(userData, options, triesLeft - 1)
  })
}
