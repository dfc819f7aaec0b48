/*
 * Maps the name of each disturbance to a function that causes it and brings the person back to a
 * window they can use, signed in to the trial account. Callers can therefore go straight on with
 * the round, and use the names in titles and reports.
 */
import assert from 'node:assert/strict'
import type { Colleague } from '../support/journeys/colleague.ts'
import { signIn, signOut } from '../support/person.ts'
import { publishOffice } from '../support/samples/small-components.ts'
import type { TestServices } from '../support/services.ts'

/** What comes between, and how the person gets back to their window. */
export const interruptions: Record<string, (person: Colleague, services: TestServices) => Promise<void>> = {
  async 'a sign-out'(person, services) {
    await signOut(person.page)
    await signIn(person.page, services.trial)
  },
  async 'another account'(person, services) {
    const { page } = person
    await signOut(page)
    await signIn(page, services.addAccount())
    // The other account visits four views, none of which may show a trace of the first person's
    // file, share, message or task; the pattern holds a piece of each name.
    for (const name of ['云盘', '协作', '计划', '新建任务']) {
      await page.locator('.sidebar').getByRole('button', { name, exact: true }).click()
      await page.locator('main').waitFor()
      assert.doesNotMatch(await page.locator('body').innerText(), /测序|胶图|样本|读网页/)
    }
    await signOut(page)
    await signIn(page, services.trial)
  },
  async 'a quit'(person) {
    // Prepared before the keys are pressed and awaited after them, since the box appears only in
    // between.
    const answered = person.answerBox('退出 Virelo')
    await person.page.keyboard.press('Control+q')
    await answered
    await person.startAgain()
  },
  'the end of the session': person => person.killAndStart('SIGTERM'),
  async 'a kill of the browser'(person) {
    await person.installation.killChromium()
    await person.findWindow()
  },
  'a kill of the application': person => person.killAndStart(),
  async 'a stop of the services'(_, services) {
    await services.stop()
    await services.resume()
    // What they offer for download isn't among their records.
    await publishOffice(services)
  },
}
