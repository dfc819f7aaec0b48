/*
 * Sets up the state that several measurements start from: a signed-in application with one
 * finished task. `inATask` starts the services and the application, hands them to the given
 * generator and passes on its figures, then clears up even if that fails. `startTask` is usable
 * alone by callers that have a page already.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { type ApplicationProcess, Installation } from '../../support/installation.ts'
import { choosePath, signIn } from '../../support/person.ts'
import { TestServices } from '../../support/services.ts'
import type { Figure } from './figure.ts'
import { inspectable } from './main-thread.ts'
import { inWindow, untilUndisturbed } from './runs.ts'

/** Measures in a running application that shows a task whose first turn has ended. */
export async function* inATask(
  measure: (installation: Installation, services: TestServices, run: ApplicationProcess) => AsyncIterable<Figure>,
): AsyncIterable<Figure> {
  const services = await TestServices.start()
  // Without this environment the inspector would open on Node's default port, where two processes
  // would collide.
  const installation = await Installation.create({ serviceOrigin: services.origin, env: inspectable })
  try {
    const run = installation.launch()
    await untilUndisturbed()
    await inWindow(installation, async page => {
      await signIn(page, services.trial)
      await startTask(page, installation.folder)
    })
    // Delegating inside the `try` keeps the application running until the last figure has been
    // taken.
    yield* measure(installation, services, run)
  } finally {
    await installation.remove()
    await services.close()
  }
}

/** In the folder's own folder `project`, which may hold files already. */
export async function startTask(page: Page, folder: string): Promise<void> {
  const project = join(folder, 'project')
  await mkdir(project, { recursive: true })
  await page.getByRole('textbox', { name: '描述你的科研任务' }).fill('你好')
  await choosePath(page, project, () => page.getByRole('button', { name: '发送任务' }).click())
  await page.locator('.vrd-turn-timing-finished').waitFor()
}
