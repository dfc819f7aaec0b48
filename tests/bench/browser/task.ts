/*
 * Provides a signed-in application with one finished task and passes it to a measurement. The
 * services start first, since the installation is given their address, and they close last. The
 * figures are handed on while the application still runs, and the cleanup follows when the
 * measurement ends, fails or is abandoned by its consumer.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { rethrowUnlessClosed } from '../../support/driven-chromium.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { TestServices } from '../../support/services.ts'
import type { Figure } from '../figure.ts'
import { inWindow, untilUndisturbed } from '../runs.ts'

/** Measures in a running application that shows a task whose first turn has ended. */
export async function* inATask(
  measure: (installation: Installation, services: TestServices) => AsyncIterable<Figure>,
): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    installation.launch()
    await untilUndisturbed()
    await inWindow(installation, async page => {
      await signIn(page, services.trial)
      await startTask(page, installation.folder)
    })
    // Runs after the preparing window call has returned, so a measurement that needs the page
    // opens its own.
    yield* measure(installation, services)
  } finally {
    await installation.remove()
    await services.close()
  }
}

async function startTask(page: Page, folder: string): Promise<void> {
  const project = join(folder, 'project')
  // The folder must exist before the dialog is asked to choose it.
  await mkdir(project)
  await page.getByRole('textbox', { name: '描述你的科研任务' }).fill('你好')
  // The dialog is a page of its own. Waiting starts together with the click, since the event could
  // otherwise pass unnoticed.
  const [dialog] = await Promise.all([
    page.context().waitForEvent('page'),
    page.getByRole('button', { name: '发送任务' }).click(),
  ])
  await dialog.getByLabel('位置').fill(project)
  // Choosing closes the dialog, which can cut off the click that caused it. That error is let
  // through, and others are thrown.
  await dialog.getByRole('button', { name: '选择', exact: true }).click().catch(rethrowUnlessClosed)
  // Appears when the first turn has ended, so the measurement doesn't begin in the middle of it.
  await page.locator('.vrd-turn-timing-finished').waitFor()
}
