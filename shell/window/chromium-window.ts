/*
 * Keeps one window for the application while the Chromium page behind it crashes, ends or is
 * replaced. `load` calls `open`, which builds a `WindowPage`, turns its events into those of the
 * window and gives the message road its contents; the first `dom-ready` settles `load`. A crash
 * leads to `revive`, which reloads the same page, and a lost session to `reopen`, which opens a
 * new one; both draw their delays from one `pace`. `contents` decides which events go out, and
 * once `destroyed` is set neither way brings a page back.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { Emitter } from '../../lib/pure/emitter.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type { Chromium } from '../chromium/chromium.ts'
import type { Bounds, Size } from '../interface/geometry.ts'
import type { Bitmap } from '../interface/images.ts'
import type { MainWindow, WindowEvents, WindowOptions } from '../interface/window.ts'
import { isAllowed } from '../life/preventable.ts'
import type { MessageRoad } from '../messages/message-road.ts'
import type { Addresses } from '../pages/addresses.ts'
import type { NativeWindow, OperatingSystem } from '../systems/operating-system.ts'
import { startFileDrag } from './file-drag.ts'
import { placeOnScreen } from './placement.ts'
import { RecoveryPace } from './recovery-pace.ts'
import { collectGarbage, RestCleaner } from './rest-cleaner.ts'
import { type PageQuestion, WindowPage } from './window-page.ts'
import { WindowState } from './window-state.ts'

const reopenAttempts = 3

interface ChromiumWindowDependencies {
  chromium: Chromium
  addresses: Addresses
  road: MessageRoad
  system: OperatingSystem
  ask(question: PageQuestion): Promise<boolean>
  quit(): void
}

/** The window that the application keeps, while pages and whole browsers die and are replaced behind it. */
export class ChromiumWindow implements MainWindow {
  readonly events = new Emitter<WindowEvents>()
  readonly titleBarSpace: MainWindow['titleBarSpace']
  pageId = 1
  url = ''
  /** Missing before `load` and while the window is being brought back. */
  page: WindowPage | undefined
  private readonly state: WindowState
  private readonly pace = new RecoveryPace()
  private readonly loaded = deferred()
  /**
   * `none` before the first page and after a loss, `loading` once the road has its contents,
   * `ready` from `dom-ready` on. An ordinary reload stays `ready`.
   */
  private contents: 'none' | 'loading' | 'ready' = 'none'
  /**
   * In Chromium's form. `reopen` starts from here again, not from the address that the page has
   * reached since.
   */
  private startUrl = ''
  private destroyed = false

  constructor(
    private readonly options: WindowOptions,
    private readonly dependencies: ChromiumWindowDependencies,
  ) {
    this.state = new WindowState(options, this.events)
    this.titleBarSpace = dependencies.system.titleBarSpace
  }

  async load(url: string): Promise<void> {
    if (this.startUrl) throw new Error('The window has its page already')
    this.startUrl = this.dependencies.addresses.toChromium(url)
    this.url = url
    this.open().catch(this.loaded.reject)
    await this.loaded.promise
  }

  reload(): void {
    this.page?.reload()
  }

  async evaluate(expression: string): Promise<unknown> {
    return (await this.livePage().session.evaluate(expression)).value
  }

  show = () => this.state.show()
  hide = () => this.state.hide()
  minimize = () => this.state.minimize()
  restore = () => this.state.raise()
  focus = () => this.state.raise()
  setFullScreen = (fullScreen: boolean) => this.state.setFullScreen(fullScreen)
  setBounds = (bounds: Partial<Bounds>) => this.state.setBounds(bounds)

  isVisible = () => !this.destroyed && this.state.flags.visible
  isMinimized = () => !this.destroyed && this.state.flags.minimized
  isFocused = () => !this.destroyed && this.state.flags.focused
  isFullScreen = () => !this.destroyed && this.state.flags.fullScreen
  isDestroyed = () => this.destroyed
  bounds = (): Bounds => ({ x: 0, y: 0, ...this.state.bounds })
  contentSize = (): Size => this.state.contentSize

  /** The system's window, if it is on the screen once all commands so far have taken effect. */
  async nativeOnScreen(): Promise<NativeWindow | undefined> {
    await this.state.settled()
    return this.isVisible() && !this.isMinimized() ? this.page?.frame.native : undefined
  }

  async startFileDrag(path: string, icon: Bitmap): Promise<boolean> {
    return startFileDrag(this.livePage(), path, icon)
  }

  close(): void {
    if (!this.destroyed && isAllowed(event => this.events.emit('close', event))) this.destroy()
  }

  /** Closes without asking. */
  destroy(): void {
    if (this.destroyed) return
    // Set before the page goes, so that the end of its session makes `reopen` return at once and a
    // second call does nothing.
    this.destroyed = true
    // This marks the page as leaving unasked, so its `beforeunload` is accepted instead of coming
    // back as `close-requested`.
    this.page?.close()
    this.dropPage()
    // Before `load` nobody waits for this promise, and rejecting it could surface as an unhandled
    // rejection. Once it has resolved, this changes nothing.
    if (this.startUrl) this.loaded.reject(new Error('The window closed before its page had loaded'))
    this.events.emit('closed')
  }

  /** Throws while there is no document to talk to. */
  livePage(): WindowPage {
    // A page object also exists while it loads or waits after a crash, so its presence alone isn't
    // enough.
    if (!this.page || this.contents !== 'ready') throw new Error('The window has no page')
    return this.page
  }

  private async open(): Promise<void> {
    const { chromium, road, system, ask } = this.dependencies
    const browser = await chromium.browser()
    this.state.bounds = await placeOnScreen(browser, this.state.bounds)
    const session = await browser.targets.openWindow(this.startUrl, this.state.bounds)
    // `destroy` may have run during the awaits with no page to close yet, so the new target is
    // closed here. Nothing is awaited below, so it can't slip in before `page` is set.
    if (this.destroyed) return browser.targets.close(session)

    const page = new WindowPage({ browser, session, system, ask, preload: road.wrapPreload(this.options.preload) })
    const restCleaner = new RestCleaner(() => collectGarbage(session))
    page.events.on('seen', look => this.state.observe(look))
    page.events.on('seen', look => restCleaner.observe(look))
    page.events.on('navigated', url => this.navigated(url))
    page.events.on('dom-ready', () => this.page === page && this.domReady())
    page.events.on('load-failed', () => this.loaded.reject(new Error('The window’s page could not be loaded')))
    page.events.on('link-menu', link => this.events.emit('link-context-menu', link))
    page.events.on('close-requested', () => this.close())
    page.events.on('quit-key', this.dependencies.quit)
    page.events.on('unresponsive', () => this.contents !== 'none' && this.events.emit('unresponsive'))
    page.events.on('crashed', () => void this.revive(page))
    session.events.on('ended', () => void this.reopen())
    this.page = page
    this.beginContents(page)
    this.state.attach(page.frame)
  }

  private beginContents(page: WindowPage): void {
    this.contents = 'loading'
    this.dependencies.road.setContents({
      id: this.pageId,
      domReady: () => page.hearReady('socket'),
      pathsOfCall: callId => page.pathsOfCall(callId),
    })
  }

  private domReady(): void {
    if (this.contents === 'none') return
    // When the contents are `ready` already, a new document emits only `dom-ready`: `ready` comes
    // once for each `pageId`.
    const isFirst = this.contents === 'loading'
    this.contents = 'ready'
    if (isFirst) this.events.emit('ready', this.pageId)
    this.events.emit('dom-ready')
    this.loaded.resolve()
  }

  private navigated(url: string): void {
    this.url = this.dependencies.addresses.fromChromium(url)
    if (this.contents === 'ready') this.events.emit('navigation')
  }

  private endContents(): void {
    // A crash followed by the end of the session comes here twice, but `page-destroyed` goes out
    // once.
    if (this.contents === 'none') return
    this.contents = 'none'
    this.dependencies.road.setContents(undefined)
    // Listeners get the old number, and the next contents the following one: 1 goes out here, then
    // `ready` brings 2.
    this.events.emit('page-destroyed', this.pageId++)
  }

  private dropPage(): void {
    this.page = undefined
    this.state.detach()
    this.endContents()
  }

  private async revive(page: WindowPage): Promise<void> {
    this.endContents()
    await sleep(this.pace.nextDelayMs())
    // During the delay the window may have been destroyed or given a new page by `reopen`.
    if (this.page !== page) return
    this.beginContents(page)
    page.reload()
  }

  private async reopen(): Promise<void> {
    if (this.destroyed) return
    this.dropPage()
    // After a quiet minute, tries that fail quickly wait 0, 250 and 1000 ms.
    for (let attempt = 0; attempt < reopenAttempts; attempt++) {
      await sleep(this.pace.nextDelayMs())
      if (this.destroyed) return
      try {
        // The `await` keeps a failure of `open` inside this `try`, so that the next attempt
        // follows.
        return await this.open()
      } catch (error) {
        console.error(`The window could not be brought back: ${String(error)}`)
      }
    }
    // Chromium ends with its screen, and can't start without one.
    if (!this.destroyed) this.events.emit('session-end')
  }
}
