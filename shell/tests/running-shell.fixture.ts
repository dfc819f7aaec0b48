import { execFile } from 'node:child_process'
import { mkdtemp, readFile, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { BrowserContext, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type { PageLink } from '../../lib/pure/wire/page-link.ts'
import { processesNaming } from '../../tests/support/machine/processes.ts'
import { startVirtualDesktop, type VirtualDesktop } from '../../tests/support/machine/virtual-desktop.ts'
import {
  attachToChromium,
  rethrowUnlessClosed,
  writeChromiumWithPort,
} from '../../tests/support/window/driven-chromium.ts'
import { type MainWindow, type PageHandler, type Shell, type ShellOptions, startShell } from '../index.ts'
import type { Ending } from '../life/application-life.ts'
import { eventually } from './waiting.fixture.ts'

declare global {
  /** In the page, unless the test gives a preload of its own. */
  const link: PageLink
}

export const startUrl = 'app://main/index.html'
export const example = {
  name: 'Example',
  scheme: 'app',
  host: 'main',
  icon: join(import.meta.dirname, '../example/icon.svg'),
  backgroundColor: '#eff3f2',
}

/** Runs in a page. Until then, Chromium drops the page's keys and clicks. */
export const hasPainted = () => performance.getEntriesByName('first-contentful-paint').length > 0

interface Setting {
  body?: string
  /** Gives the page `link` unless it says otherwise. */
  preload?: string
  /** Answers for every address but the start page's. */
  pages?: PageHandler
  bus?: boolean
}

/** The real shell in the test's own process, on a desktop of its own. */
export class RunningShell {
  desktop!: VirtualDesktop
  folder!: string
  shell!: Shell
  window!: MainWindow
  ended!: Promise<Ending>
  private driver: BrowserContext | undefined

  constructor(private readonly setting: Setting) {}

  get options(): ShellOptions {
    return {
      ...example,
      userDataFolder: join(this.folder, 'data'),
      chromium: join(this.folder, 'chromium-with-port'),
    }
  }

  async prepare(): Promise<void> {
    this.folder = await realpath(await mkdtemp(join(tmpdir(), 'shell-')))
    this.desktop = await startVirtualDesktop({ bus: this.setting.bus })
    await writeChromiumWithPort(this.folder)
  }

  async start(url = startUrl): Promise<void> {
    const { body = '', preload = 'globalThis.link = pageLink', pages = () => ({ status: 404 }) } = this.setting
    const ending = deferred<Ending>()
    const host = { env: this.desktop.env, onEndSignal: () => () => {}, end: ending.resolve }
    const shell = await startShell(this.options, host)
    if (!shell) throw new Error('Another shell holds the folder')
    const html = `<!doctype html><title>Main</title>${body}<p>Something to paint</p>`
    const page = { status: 200, type: 'text/html; charset=utf-8', body: html }
    shell.pages.serve(request => (request.url === startUrl ? page : pages(request)))
    this.shell = shell
    this.ended = ending.promise
    this.window = shell.createWindow({ width: 900, height: 700, minWidth: 400, minHeight: 300, preload })
    await this.window.load(url)
  }

  quit(): Promise<Ending> {
    this.shell.app.quit()
    return this.ended
  }

  async stop(): Promise<void> {
    this.shell?.app.exit(0)
    await this.ended
    await this.desktop.stop()
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  /** Runs a function among the page's scripts. Arguments and result are JSON. */
  inPage<Args extends unknown[], Result>(work: (...args: Args) => Result, ...args: Args): Promise<Awaited<Result>> {
    return this.window.evaluate(`(${work})(...${JSON.stringify(args)})`) as Promise<Awaited<Result>>
  }

  /** The real mouse and keyboard, and the screen's own view of the windows. */
  async xdotool(...args: (string | number)[]): Promise<string> {
    const { stdout } = await promisify(execFile)('xdotool', args.map(String), { env: this.desktop.env })
    return stdout.trim()
  }

  /** Moves the real pointer to a point of the page. */
  async pointAt(x: number, y: number): Promise<void> {
    await this.untilPainted()
    const { x: left, y: top, width } = this.window.bounds()
    const rim = (width - this.window.contentSize().width) / 2
    await this.xdotool('mousemove', left + rim + x, top + rim + y)
  }

  async pressKeys(...keys: string[]): Promise<void> {
    await this.untilPainted()
    await eventually(() => expect(this.window.isFocused()).toBe(true))
    await this.xdotool('key', ...keys)
  }

  /** The ids of the windows on the screen that have this title. */
  async windowsOnScreen(title: string): Promise<string[]> {
    const found = await this.xdotool('search', '--onlyvisible', '--name', title).catch(() => '')
    return found.split('\n').filter(Boolean)
  }

  async chromiumPid(): Promise<number> {
    return Number(await readFile(join(this.folder, 'chromium-with-port.pid'), 'utf8'))
  }

  /** Cuts all of Chromium's connections. */
  async killNetworkProcess(): Promise<void> {
    const victims = (await processesNaming(this.folder)).filter(({ command }) => command.includes('NetworkService'))
    expect(victims).toHaveLength(1)
    for (const victim of victims) victim.kill()
  }

  /** The pages of all windows, as a second client of Chromium sees them. */
  async pages(): Promise<Page[]> {
    if (!this.driver?.browser()?.isConnected()) this.driver = await attachToChromium(this.options.userDataFolder)
    return this.driver.pages()
  }

  /** Asks no page, so it also works while one is frozen. */
  pageAt(path: string): Promise<Page> {
    return eventually(async () => {
      const page = (await this.pages()).find(page => page.url().endsWith(path))
      return page ?? expect.unreachable(`No window shows ${path}`)
    })
  }

  pageTitled(title: string): Promise<Page> {
    return eventually(async () => {
      for (const page of await this.pages()) {
        if ((await page.title()) === title) return page
      }
      throw new Error(`No window is titled "${title}"`)
    })
  }

  private untilPainted(): Promise<void> {
    return eventually(async () => expect(await this.inPage(hasPainted)).toBe(true))
  }
}

export function press(page: Page, button: string): Promise<void> {
  return page.getByRole('button', { name: button, exact: true }).click().catch(rethrowUnlessClosed)
}

/** One launch for all tests of a file, and another after a failed one, which may have left dialogs or a frozen page. */
export function sharedShell(setting: Setting = {}): RunningShell {
  const running = new RunningShell(setting)
  let hasFailed = false
  async function start(): Promise<void> {
    await running.prepare()
    await running.start()
  }
  beforeAll(start)
  beforeEach(async ({ onTestFailed }) => {
    onTestFailed(() => {
      hasFailed = true
    })
    if (!hasFailed) return
    hasFailed = false
    await running.stop()
    await start()
  })
  afterAll(() => running.stop())
  return running
}
