import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { type Colleague, until } from '../messenger-kills/colleague.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { publishOffice } from '../support/samples/small-components.ts'
import type { TestServices } from '../support/services.ts'

async function signOut({ page }: Colleague): Promise<void> {
  await chooseFromAccountMenu(page, '我的账户')
  await page.getByRole('button', { name: '退出登录' }).click()
  await page.getByRole('textbox', { name: '手机号' }).waitFor()
}

/** What comes between, and how the person gets back to their window. */
export const interruptions: Record<string, (person: Colleague, services: TestServices) => Promise<void>> = {
  async 'a sign-out'(person, services) {
    await signOut(person)
    await signIn(person.page, services.trial)
  },
  async 'another account'(person, services) {
    const { page } = person
    await signOut(person)
    await signIn(page, services.addAccount())
    for (const name of ['云盘', '协作', '计划', '新建任务']) {
      await page.locator('.sidebar').getByRole('button', { name, exact: true }).click()
      await page.locator('main').waitFor()
      assert.doesNotMatch(await page.locator('body').innerText(), /测序|胶图|样本|读网页/)
    }
    await signOut(person)
    await signIn(page, services.trial)
  },
  async 'a quit'(person) {
    const answered = person.answerBox('退出 Virelo')
    await person.page.keyboard.press('Control+q')
    await answered
    await person.startAgain()
  },
  'the end of the session': person => person.killAndStart('SIGTERM'),
  async 'a kill of the browser'(person) {
    const readPid = () => readFile(`${person.installation.chromium}.pid`, 'utf8')
    const pid = await readPid()
    process.kill(Number(pid), 'SIGKILL')
    await until('another browser', async () => (await readPid()) !== pid)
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
