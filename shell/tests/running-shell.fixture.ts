import { execFile } from 'node:child_process'
import { mkdtemp, readFile, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { BrowserContext, Page } from 'playwright-core'
import { afterAll, beforeAll, vi } from 'vitest'
import { deferred } from '../../lib/pure/deferred.ts'
import type { EventSource } from '../../lib/pure/emitter.ts'
import { attachToChromium, writeChromiumWithPort } from '../../tests/support/driven-chromium.ts'
import { startVirtualDesktop, type VirtualDesktop } from '../../tests/support/virtual-desktop.ts'
import { type MainWindow, type PageHandler, type Shell, type ShellOptions, startShell } from '../index.ts'
import type { Ending } from '../life/application-life.ts'

export const START_URL = 'app://main/index.html'
export const ICON = join(import.meta.dirname, '../example/icon.svg')

/** Waits until an assertion holds. The limit is only for a test that is going to fail. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 20_000, interval: 20 })

export function nextEvent<Events extends Record<keyof Events, unknown[]>, Name extends keyof Events>(
  source: EventSource<Events>,
  name: Name,
): Promise<Events[Name]> {
  return new Promise(resolve => {
    const unsubscribe = source.on(name, (...values) => {
      unsubscribe()
      resolve(values)
    })
  })
}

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
      name: 'Example',
      scheme: 'app',
      host: 'main',
      icon: ICON,
      backgroundColor: '#eff3f2',
      userDataFolder: join(this.folder, 'data'),
      chromium: join(this.folder, 'chromium-with-port'),
    }
  }

  async prepare(): Promise<void> {
    this.folder = await realpath(await mkdtemp(join(tmpdir(), 'shell-')))
    this.desktop = await startVirtualDesktop({ bus: this.setting.bus })
    await writeChromiumWithPort(this.folder)
  }

  async start(): Promise<void> {
    const { body = '', preload = 'globalThis.link = pageLink', pages = () => ({ status: 404 }) } = this.setting
    const ending = deferred<Ending>()
    const host = { env: this.desktop.env, onEndSignal: () => () => {}, end: ending.resolve }
    const shell = await startShell(this.options, host)
    if (!shell) throw new Error('Another shell holds the folder')
    const page = { status: 200, type: 'text/html; charset=utf-8', body: `<!doctype html><title>Main</title>${body}` }
    shell.pages.serve(request => (request.url === START_URL ? page : pages(request)))
    this.shell = shell
    this.ended = ending.promise
    this.window = shell.createWindow({ width: 900, height: 700, minWidth: 400, minHeight: 300, preload })
    await this.window.load(START_URL)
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

  /** The ids of the windows on the screen that have this title. */
  async windowsOnScreen(title: string): Promise<string[]> {
    const found = await this.xdotool('search', '--onlyvisible', '--name', title).catch(() => '')
    return found.split('\n').filter(Boolean)
  }

  async chromiumPid(): Promise<number> {
    return Number(await readFile(join(this.folder, 'chromium-with-port.pid'), 'utf8'))
  }

  /** The pages of all windows, as a second client of Chromium sees them. */
  async pages(): Promise<Page[]> {
    if (!this.driver?.browser()?.isConnected()) this.driver = await attachToChromium(this.options.userDataFolder)
    return this.driver.pages()
  }

  pageTitled(title: string): Promise<Page> {
    return eventually(async () => {
      for (const page of await this.pages()) if ((await page.title()) === title) return page
      throw new Error(`No window is titled "${title}"`)
    })
  }
}

/** One launch for all tests of a file. */
export function useRunningShell(setting: Setting = {}): RunningShell {
  const running = new RunningShell(setting)
  beforeAll(async () => {
    await running.prepare()
    await running.start()
  })
  afterAll(() => running.stop())
  return running
}
