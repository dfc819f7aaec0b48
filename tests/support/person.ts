import { basename } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { rethrowUnlessClosed } from './window/driven-chromium.ts'

const mostTabStops = 120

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

export async function signOut(page: Page): Promise<void> {
  await chooseFromAccountMenu(page, '我的账户')
  await page.getByRole('button', { name: '退出登录' }).click()
}

/** From the workspace, through its applications tab. */
export async function openApp(page: Page, title: string): Promise<void> {
  await page.getByRole('button', { name: '应用', exact: true }).click()
  await page.getByRole('tab', { name: '导航' }).click()
  await page.getByRole('group', { name: title }).getByRole('button', { name: '打开' }).click()
}

/** Answers the shell's own file dialog, which `open` brings up. Returns the path that it had proposed. */
export async function choosePath(
  page: Page,
  path: string,
  open: () => Promise<unknown>,
  button = '选择',
): Promise<string> {
  const [dialog] = await Promise.all([page.context().waitForEvent('page'), open()])
  const place = dialog.getByLabel('位置')
  const proposed = await place.inputValue()
  await place.fill(path)
  const closed = dialog.waitForEvent('close')
  await dialog.getByRole('button', { name: button, exact: true }).click().catch(rethrowUnlessClosed)
  await closed
  return proposed
}

/** Makes a project of the folder, which brings up its workspace. */
export async function createProject(page: Page, folder: string): Promise<void> {
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('complementary', { name: '项目与会话' }).getByRole('button', { name: '新建项目' }).click()
  await choosePath(page, folder, () => button('选择本地文件夹…').click())
  await page.getByPlaceholder(basename(folder)).waitFor()
  await button('创建项目').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

/** Presses Tab, or another key that moves the focus, until the control has it. */
export async function tabTo(control: Locator, key = 'Tab'): Promise<void> {
  for (let stop = 0; stop < mostTabStops; stop++) {
    if (await control.evaluate(element => element === document.activeElement)) return
    await control.page().keyboard.press(key)
  }
  throw new Error(`${key} doesn't reach ${control}`)
}

/** Reaches a control with the keyboard, once it can be used, and presses a key on it. */
export async function pressByKeyboard(control: Locator, key = 'Enter'): Promise<void> {
  await control.and(control.page().locator(':not(:disabled, [aria-disabled="true"])')).waitFor()
  const isInMenu = await control.evaluate(element => element.closest('[role="menu"]') !== null)
  await tabTo(control, isInMenu ? 'ArrowDown' : 'Tab')
  await control.page().keyboard.press(key)
}

/** Types as an input method does: first the spelling, then Enter to choose, which must send nothing. */
export async function typeChinese(page: Page, spelling: string, text: string): Promise<void> {
  const input = await page.context().newCDPSession(page)
  const caret = spelling.length
  await input.send('Input.imeSetComposition', { text: spelling, selectionStart: caret, selectionEnd: caret })
  await input.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 229,
  })
  await input.send('Input.insertText', { text })
  await input.detach()
}

/** Drops files of the disk on a control, as a file manager does. */
export async function dropFiles(control: Locator, files: string[]): Promise<void> {
  const { x = 0, y = 0, width = 0, height = 0 } = (await control.boundingBox()) ?? {}
  const input = await control.page().context().newCDPSession(control.page())
  const drag = { x: x + width / 2, y: y + height / 2, data: { items: [], files, dragOperationsMask: 1 } }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await input.send('Input.dispatchDragEvent', { type, ...drag })
  await input.detach()
}

/** Copies a PNG to the system's clipboard and pastes it into the control that has the focus. */
export async function pastePicture(page: Page, png: Buffer): Promise<void> {
  await page.evaluate(
    async bytes => {
      await navigator.clipboard.write([
        new ClipboardItem({ 'image/png': new Blob([new Uint8Array(bytes)], { type: 'image/png' }) }),
      ])
    },
    [...png],
  )
  await page.keyboard.press('Control+v')
}
