import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BrowserContext, Locator, Page } from 'playwright-core'
import { eventually } from '../eventually.ts'
import { type ApplicationProcess, Installation } from '../installation.ts'
import { dropFiles, signIn } from '../person.ts'
import type { TestAccount, TestServices } from '../services.ts'
import { attachToChromium, rethrowUnlessClosed } from '../window/driven-chromium.ts'

const patienceMs = 90_000

/** Looks at the window as often as a person would. */
export const until: typeof eventually = (what, look) => eventually(what, look, { everyMs: 100, limitMs: patienceMs })

/** Somebody in front of their own application, who does what its screen tells them. It needs no test runner. */
export class Colleague {
  page!: Page
  run!: ApplicationProcess
  private context: BrowserContext | undefined

  private constructor(readonly installation: Installation) {}

  static async signIn(services: TestServices, account: TestAccount, env?: Record<string, string>): Promise<Colleague> {
    const colleague = new Colleague(await Installation.create({ serviceOrigin: services.origin, env }))
    await colleague.start()
    await signIn(colleague.page, account)
    return colleague
  }

  get editor(): Locator {
    return this.page.locator('.collaboration-chat-pane:visible [contenteditable="true"]')
  }

  get stream(): Locator {
    return this.page.locator('.collaboration-stream:visible')
  }

  entry(title: string): Locator {
    return this.page.locator('.collaboration-list-rows > button', { has: this.page.getByText(title, { exact: true }) })
  }

  async open(title: string): Promise<void> {
    await until(`opening ${title}`, async () => {
      await this.retryWhatFailed()
      await this.clickIfThere(this.page.locator('.vrd-rail button:not([aria-current])', { hasText: /^协作/ }))
      await this.clickIfThere(this.entry(title))
      const isShown = await this.page.getByRole('heading', { name: title, exact: true }).isVisible()
      return isShown && this.editor.isVisible()
    })
  }

  /** A text that ends in `.txt` is sent as a file of that name. */
  async write(text: string): Promise<void> {
    await this.editor.click()
    if (text.endsWith('.txt')) {
      const path = join(this.installation.folder, text)
      await writeFile(path, text)
      // Meanwhile the last message may still be on its way, and a drop would be refused.
      const attach = this.page.getByRole('button', { name: '选择图片或文件' }).filter({ visible: true })
      await until('a composer that takes files', async () => {
        await this.retryWhatFailed()
        return attach.isEnabled()
      })
      await dropFiles(this.editor, [path])
      await this.editor.getByText(text).waitFor()
    } else await this.page.keyboard.insertText(text)
    await this.page.keyboard.press('Enter')
  }

  /** Until it stands in the conversation and the composer is free. What a kill has taken unsent is written again. */
  async seeThrough(text: string, { mayBeLost = false } = {}): Promise<void> {
    const batchBar = this.page.getByText(/正在发送第|项发送失败/).filter({ visible: true })
    let emptyLooks = 0
    await until(`sending ${text}`, async () => {
      const hasFailed = await this.retryWhatFailed()
      if (!(await this.editor.isVisible()) || (await batchBar.count()) > 0) return false
      if ((await this.editor.innerText()).includes(text)) return void (await this.editor.press('Enter'))
      if ((await this.stream.getByText(text, { exact: true }).count()) > 0) return true
      emptyLooks = hasFailed ? 0 : emptyLooks + 1
      if (mayBeLost && emptyLooks === 60) await this.write(text)
      return false
    })
  }

  /** Its outcome isn't waited for: a recall or a pin that fails just hasn't happened. */
  async chooseOn(text: string, item: string): Promise<void> {
    await this.stream.getByText(text, { exact: true }).click({ button: 'right' })
    if (!(await this.clickIfThere(this.page.getByRole('menuitem', { name: item, exact: true }))))
      await this.page.keyboard.press('Escape')
  }

  /** Answers the next message box, unless the application ends without asking. */
  async answerBox(button: string): Promise<void> {
    const press = (box: Page) => box.getByRole('button', { name: button, exact: true }).click()
    await this.page.context().waitForEvent('page').then(press).catch(rethrowUnlessClosed)
  }

  /** Returns whether anything had failed. */
  async retryWhatFailed(): Promise<boolean> {
    // One by one: where the first can't be clicked, the next still must be.
    const clicks = []
    for (const name of ['继续重试', '重试', '重试恢复登录'])
      clicks.push(await this.clickIfThere(this.page.getByRole('button', { name, exact: true })))
    return clicks.includes(true)
  }

  async killAndStart(signal: NodeJS.Signals = 'SIGKILL'): Promise<void> {
    this.run.child.kill(signal)
    await this.startAgain()
  }

  /** Once the application has ended, with every process of its own. */
  async startAgain(): Promise<void> {
    await this.run.exited
    await until('the end of its processes', async () => (await this.installation.processes()).length === 0)
    await this.start()
  }

  /** Looks for the window anew, as is needed after its browser has died. */
  async findWindow(): Promise<void> {
    const attach = () => attachToChromium(this.installation.userData, { watchNetwork: false })
    const context = await until('a browser', () => attach().catch(() => undefined))
    context.setDefaultTimeout(patienceMs)
    this.context = context
    this.page = await until('a window', async () => context.pages().find(page => page.url().endsWith('/index.html')))
  }

  async leave(): Promise<void> {
    this.run.child.kill()
    await this.run.exited
    await this.context?.browser()?.close()
    await this.installation.remove()
  }

  private async start(): Promise<void> {
    await this.context?.browser()?.close()
    this.run = this.installation.launch()
    await this.findWindow()
  }

  /** It may go away between the look and the click. */
  private async clickIfThere(control: Locator): Promise<boolean> {
    if (!(await control.first().isVisible())) return false
    return control
      .first()
      .click({ timeout: 2000 })
      .then(
        () => true,
        () => false,
      )
  }
}
