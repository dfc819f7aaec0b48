import type { Locator, Page } from 'playwright-core'
import { rethrowUnlessClosed } from './driven-chromium.ts'

const mostTabStops = 60

/** Fills in the sign-in card and waits for the shell. */
export async function signIn(page: Page, { phone, password }: { phone: string; password: string }): Promise<void> {
  await page.getByRole('textbox', { name: '手机号' }).fill(phone)
  await page.getByLabel('密码', { exact: true }).fill(password)
  await page.getByRole('checkbox', { name: '我已阅读并同意' }).check()
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.locator('.sidebar-user-entry[aria-haspopup]').waitFor()
}

export async function chooseFromAccountMenu(page: Page, label: string): Promise<void> {
  await page.locator('.sidebar-user-entry').click()
  await page.getByRole('menuitem', { name: label }).click()
  await page.getByRole('menu').waitFor({ state: 'detached' })
}

/** Answers the shell's own folder dialog, which `open` brings up. */
export async function chooseFolder(page: Page, path: string, open: () => Promise<unknown>): Promise<void> {
  const [dialog] = await Promise.all([page.context().waitForEvent('page'), open()])
  await dialog.getByLabel('位置').fill(path)
  const closed = dialog.waitForEvent('close')
  await dialog.getByRole('button', { name: '选择', exact: true }).click().catch(rethrowUnlessClosed)
  await closed
}

/** Presses Tab, or another key that moves the focus, until the control has it. */
export async function tabTo(control: Locator, key = 'Tab'): Promise<void> {
  for (let stop = 0; stop < mostTabStops; stop++) {
    if (await control.evaluate(element => element === document.activeElement)) return
    await control.page().keyboard.press(key)
  }
  throw new Error(`${key} doesn't reach ${control}`)
}
