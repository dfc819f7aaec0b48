import { basename, join } from 'node:path'
import type { BrowserContext, Locator, Page } from 'playwright-core'
import { expect, inject, onTestFinished, vi } from 'vitest'
import { type ApplicationProcess, Installation, type InstallationOptions } from '../installation.ts'
import { choosePath } from '../person.ts'
import { type ServiceOptions, startServices, type TestServices } from '../services.ts'
import { accessibilityProblems } from '../window/accessibility.ts'
import { attachToChromium, rethrowUnlessClosed } from '../window/driven-chromium.ts'

const patience = { timeout: 40_000, interval: 50 }
export const narrowWindow = { width: 640, height: 650 }

type JourneyOptions = InstallationOptions & ServiceOptions

export interface MessageBox {
  text: string
  buttons: string[]
  page: Page
  press(label: string): Promise<void>
}

/** Without its extension. */
export function picturePath(name: string): string {
  return join('out/tour', basename(expect.getState().testPath ?? '').replace(/\..*/, ''), name)
}

/** The standard edition in a folder of its own, where Chromium need not be set up first. */
export function installFor(services: TestServices, options: InstallationOptions = {}): Promise<Installation> {
  const isUsual = !options.edition && !options.packaged && !options.userData
  return Installation.create({
    ...options,
    serviceOrigin: services.origin,
    preparedProfile: isUsual ? inject('preparedProfile') : undefined,
  })
}

/** A fresh installation with services of its own, not yet started: for a test that prepares its data first. */
export async function prepareJourney({ samples, model, ...options }: JourneyOptions = {}): Promise<Journey> {
  const services = await startServices({ samples, model })
  const journey = new Journey(await installFor(services, options), services)
  onTestFinished(async ({ task }) => {
    // The window may be what has failed; then there is no picture.
    if (task.result?.state === 'fail') await journey.picture(`failed-${task.id}`).catch(() => {})
    await journey.finish()
  }, 4 * patience.timeout)
  return journey
}

export async function startJourney(options?: JourneyOptions): Promise<Journey> {
  const journey = await prepareJourney(options)
  await journey.start()
  return journey
}

/** Takes the window's pictures, and checks it for what a screen reader or a weak eye would miss. */
export async function lookAt(journey: Journey, name: string): Promise<void> {
  await journey.picture(name)
  expect(await accessibilityProblems(journey.page), name).toEqual([])
}

/**
 * A person in front of the built application. At its end the journey fails for every error on a page's console, every
 * uncaught one there or in the main process, which must also end well, every process that was left behind, and every
 * report that was refused.
 */
export class Journey {
  /** A test that provokes a problem takes it out of here. */
  readonly problems: string[] = []
  private run: ApplicationProcess | undefined
  private context: BrowserContext | undefined

  constructor(
    readonly installation: Installation,
    readonly services: TestServices,
  ) {}

  /** The main window's page. It is another one after each start and each recovery. */
  get page(): Page {
    const page = this.pages().find(page => page.url().endsWith('/index.html'))
    if (!page) throw new Error(`The application shows no window. It printed:\n${this.installation.output}`)
    return page
  }

  /** Starts the application and waits until it is ready for the user. */
  async start(): Promise<void> {
    await this.launch()
    await this.untilReady()
  }

  /** Starts the application and waits only for its window. */
  async launch(): Promise<void> {
    this.run = this.installation.launch()
    await this.findWindow()
  }

  /** Local data is open and the account is restored. */
  async untilReady(): Promise<void> {
    await vi.waitUntil(async () => {
      const snapshot = await this.page.evaluate(() => window.desktop.snapshot())
      return snapshot.ok && !snapshot.value.localStoragePreparing && snapshot.value.account.status !== 'restoring'
    }, patience)
  }

  /** Looks for the window anew, as is needed after the page or Chromium has died. */
  async findWindow(): Promise<void> {
    await this.findBrowser(this.installation.userData)
    await vi.waitFor(() => this.page, patience)
    await this.page.locator('main').first().waitFor()
  }

  /** Looks for the Chromium that runs on this folder, whether or not it has a window. */
  async findBrowser(userData: string): Promise<void> {
    await this.context?.browser()?.close()
    const attach = () =>
      attachToChromium(userData).catch(cause => {
        throw new Error(`The application has no browser. It printed:\n${this.installation.output}`, { cause })
      })
    const context = await vi.waitFor(attach, patience)
    context.setDefaultTimeout(patience.timeout)
    context.on('weberror', event => this.problems.push(`uncaught: ${event.error().stack}`))
    context.on('console', message => message.type() === 'error' && this.problems.push(`console: ${message.text()}`))
    this.context = context
  }

  /** Finds a control as a screen reader names it. */
  control(role: Parameters<Page['getByRole']>[0], name: string | RegExp): Locator {
    return this.page.getByRole(role, { name, exact: true })
  }

  /** Waits for the next box that the shell shows. */
  async messageBox(): Promise<MessageBox> {
    const page = await vi.waitUntil(() => this.findDialog(), patience)
    const box = page.getByRole('alertdialog')
    return {
      page,
      text: await box.innerText(),
      buttons: await box.getByRole('button').allInnerTexts(),
      async press(label) {
        const closed = page.waitForEvent('close')
        await box.getByRole('button', { name: label, exact: true }).click().catch(rethrowUnlessClosed)
        await closed
      },
    }
  }

  /** Answers the file dialog that `open` brings up. */
  async chooseFiles(paths: string[], open: () => Promise<unknown>): Promise<void> {
    const chooser = this.page.waitForEvent('filechooser')
    await Promise.all([open(), chooser.then(dialog => dialog.setFiles(paths))])
  }

  /** Answers the shell's own folder dialog, which `open` brings up. */
  async chooseFolder(path: string, open: () => Promise<unknown>): Promise<void> {
    await choosePath(this.page, path, open)
  }

  /** The same with its save dialog. Returns the path that it had proposed. */
  saveAs(path: string, open: () => Promise<unknown>): Promise<string> {
    return choosePath(this.page, path, open, '保存')
  }

  /** Leaves a picture in `out/tour/`; on the tour, of the window also at its smallest size. */
  async picture(name: string, page = this.page): Promise<void> {
    const path = picturePath(name)
    await page.screenshot({ path: `${path}.png`, animations: 'disabled' })
    if (page === this.findDialog() || !process.env.VIRELO_TOUR) return
    const session = await page.context().newCDPSession(page)
    const metrics = { ...narrowWindow, deviceScaleFactor: 1, mobile: false }
    await session.send('Emulation.setDeviceMetricsOverride', metrics)
    await page.screenshot({ path: `${path}-narrow.png`, animations: 'disabled' })
    await session.send('Emulation.clearDeviceMetricsOverride')
    await session.detach()
  }

  /** Presses the window's close button. */
  async closeWindow(): Promise<void> {
    await this.page.close({ runBeforeUnload: true })
  }

  /** Gives the system's quit command. What follows is up to the application. */
  async askToQuit(): Promise<void> {
    await this.page.keyboard.press('Control+q').catch(rethrowUnlessClosed)
  }

  /** Waits for the main process to end, and returns its exit code or signal. One that doesn't end is killed. */
  async exited(): Promise<number | string | undefined> {
    const { child, exited } = this.run ?? {}
    const tooLate = setTimeout(() => child?.kill('SIGKILL'), patience.timeout)
    const ending = await exited
    clearTimeout(tooLate)
    this.run = undefined
    return ending
  }

  async quit(ask = () => this.askToQuit()): Promise<void> {
    await ask()
    const [ending] = await Promise.all([this.exited(), this.quitDespiteReads()])
    expect(ending, this.installation.output).toBe(0)
  }

  async restart(): Promise<void> {
    await this.quit()
    await this.start()
  }

  /** Pulls the plug, unless given a gentler signal. */
  async kill(signal: NodeJS.Signals = 'SIGKILL'): Promise<number | string | undefined> {
    // A page that outlives the main process by a moment complains that it can't connect again.
    if (signal === 'SIGKILL') this.context?.removeAllListeners('console')
    this.run?.child.kill(signal)
    const ending = await this.exited()
    const commands = async () => (await this.installation.processes()).map(running => running.command)
    await expect.poll(commands, { ...patience, message: 'processes were left behind' }).toEqual([])
    return ending
  }

  async finish(): Promise<void> {
    const problems = [...this.problems]
    try {
      expect((await this.kill('SIGTERM')) ?? 0, this.installation.output).toBe(0)
      expect(this.installation.output).not.toContain('Unhandled failure')
      expect(problems).toEqual([])
      expect(this.services.refusedReports(), 'reports that the services refused').toEqual([])
    } finally {
      await this.context?.browser()?.close()
      await this.installation.remove()
    }
  }

  /** A read that the page happens to have in flight, such as an avatar's, is enough to bring up the question. */
  private async quitDespiteReads(): Promise<void> {
    await vi.waitUntil(() => !this.run || this.findDialog(), { ...patience, timeout: 2 * patience.timeout })
    if (!this.run) return
    const question = await this.messageBox()
    expect(question.text).toMatch(/^文件或桌面操作$/m)
    await question.press('退出 Virelo')
  }

  private findDialog(): Page | undefined {
    return this.pages().find(page => page.url().endsWith('/dialog'))
  }

  private pages(): Page[] {
    return this.context?.pages() ?? []
  }
}
