/*
 * Plays the shell in memory for tests. Commands are noted in `calls`, and what was opened stays in
 * fields such as `popups`, `tray` and `ending`, where a test reads it. The constructor's options
 * take away the tray or the notifications, or change the platform. `createWindow` ties the parts
 * together: it hands the window to the application's life, lets its page changes end the guests,
 * and makes it the sender of messages.
 */
import { Emitter } from '../lib/pure/emitter.ts'
import { blankBitmap, FakeNotification, FakePopupMenu, FakeTray } from './fake/desktop.fixture.ts'
import { FakeDialogs } from './fake/dialogs.fixture.ts'
import { FakeGuests } from './fake/guests.fixture.ts'
import { FakeMessages } from './fake/messages.fixture.ts'
import { FakeWindow } from './fake/window.fixture.ts'
import type * as shell from './index.ts'
import { ApplicationLife, type Ending } from './life/application-life.ts'
import { isAllowed } from './life/preventable.ts'

/**
 * What is left out plays a Linux system with a tray and notifications.
 */
interface FakeSystem {
  platform?: NodeJS.Platform
  hasTray?: boolean
  hasNotifications?: boolean
}

/**
 * The whole shell without Chromium. Events are fired through each part's emitter (`power.emit('resume')`), and a
 * part's method is made to fail with `vi.spyOn`. The quit order and the channels are the real ones.
 */
export class FakeShell implements shell.Shell {
  /** Commands to the window, the dock, the clipboard and the system, as `['system.openPath', path]`. */
  readonly calls: [name: string, ...args: unknown[]][] = []
  readonly popups: FakePopupMenu[] = []
  readonly shownNotifications: FakeNotification[] = []
  /** Set once the process would have ended. */
  ending: Ending | undefined
  tray: FakeTray | undefined
  clipboardText = ''
  private createdWindow: FakeWindow | undefined
  /**
   * Each request gets a 404 until `pages.serve` sets a handler, and a later handler replaces the
   * earlier one.
   */
  private pageHandler: shell.PageHandler = () => ({ status: 404 })

  readonly app: ApplicationLife
  readonly power = new Emitter<shell.PowerEvents>()
  readonly guests = new FakeGuests()
  readonly dialogs = new FakeDialogs()
  /**
   * Given as a function because no window exists yet at this point. Until there is one, the sender
   * has page id 1 and an empty address.
   */
  readonly messages = new FakeMessages(() => ({
    pageId: this.createdWindow?.pageId ?? 1,
    isMainFrame: true,
    url: this.createdWindow?.url ?? '',
  }))

  readonly pages: shell.Pages = {
    serve: handler => {
      this.pageHandler = handler
    },
  }

  readonly menus: shell.Menus = {
    popup: (items, at) => {
      // A new menu closes the one before it, which stays in the list for the test to look at.
      this.popups.at(-1)?.close()
      return keep(this.popups, new FakePopupMenu(items, at))
    },
  }

  readonly notifications: shell.Notifications = {
    // Read at the call, since `played` may not be assigned yet while the fields are being set up.
    isSupported: () => this.played.hasNotifications ?? true,
    show: options => keep(this.shownNotifications, new FakeNotification(options)),
  }

  readonly dock: shell.Dock = {
    setBadge: text => this.record('dock.setBadge', text),
    setOverlay: (icon, description) => this.record('dock.setOverlay', icon, description),
    setMenu: items => this.record('dock.setMenu', items),
  }

  /**
   * No file is read and no picture scaled: only the size asked for matters.
   */
  readonly images: shell.Images = {
    load: async (_path, size) => blankBitmap(size),
    resize: async (_bitmap, size) => blankBitmap(size),
  }

  readonly clipboard: shell.Clipboard = {
    readText: async () => this.clipboardText,
    writeText: async text => {
      this.record('clipboard.writeText', text)
      // Kept as well as recorded, so that `readText` returns what was written last.
      this.clipboardText = text
    },
    copyImageAt: async point => this.record('clipboard.copyImageAt', point),
  }

  readonly system: shell.System = {
    openExternal: async url => void this.record('system.openExternal', url),
    openPath: async path => void this.record('system.openPath', path),
    showInFolder: async path => void this.record('system.showInFolder', path),
    moveToTrash: async path => void this.record('system.moveToTrash', path),
  }

  readonly legacySecrets: shell.LegacySecrets = { decrypt: async () => ({ failure: 'unavailable' }) }

  constructor(private readonly played: FakeSystem = {}) {
    this.app = new ApplicationLife({
      platform: played.platform ?? 'linux',
      ready: Promise.resolve(),
      // Only noted, so the process that runs the tests goes on.
      end: ending => {
        this.ending = ending
      },
    })
  }

  /**
   * Throws when it's read too early, which spares each test a check for `undefined`.
   */
  get window(): FakeWindow {
    if (!this.createdWindow) throw new Error('No window was created')
    return this.createdWindow
  }

  createWindow(options: shell.WindowOptions): FakeWindow {
    // The window's commands go into the same list as the others, so their order across the parts
    // can be checked.
    const window = new FakeWindow(options, (name, ...args) => this.record(name, ...args))
    this.app.adopt(window)
    // A page that navigates or goes away takes its guests with it.
    for (const name of ['navigation', 'page-destroyed'] as const) window.events.on(name, () => this.guests.loseAll())
    this.createdWindow = window
    return window
  }

  async createTray(icon: shell.Bitmap): Promise<FakeTray | undefined> {
    // Without a tray the field stays unset and the caller gets `undefined`.
    if (this.played.hasTray ?? true) this.tray = new FakeTray(icon)
    return this.tray
  }

  /** The arguments of each call of that name, oldest first. */
  callsOf(name: string): unknown[][] {
    // The name is cut off: `['system.openPath', '/a']` comes back as `['/a']`.
    return this.calls.filter(call => call[0] === name).map(call => call.slice(1))
  }

  /** Asks for a page as the window would. */
  async requestPage(url: string, method = 'GET'): Promise<shell.PageResponse> {
    // Nothing keeps the controller, so this signal never aborts.
    return this.pageHandler({ method, url, signal: new AbortController().signal })
  }

  /** The system goes down. */
  shutDownSystem(): void {
    // A listener of `shutdown` can prevent the exit through the event it's given. Otherwise the
    // application ends with code 0.
    if (isAllowed(event => this.power.emit('shutdown', event))) this.app.exit(0)
  }

  /**
   * Returns `true` so that a command with an answer can pass it on. Those without one drop it with
   * `void`.
   */
  private record(name: string, ...args: unknown[]): true {
    this.calls.push([name, ...args])
    return true
  }
}

/**
 * Returns what it appends, so a fake can be listed and handed out in one expression.
 */
function keep<T>(list: T[], item: T): T {
  list.push(item)
  return item
}
