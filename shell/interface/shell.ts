import type { EventSource } from '../../lib/pure/emitter.ts'
import type { Application, PowerEvents } from './application.ts'
import type { Clipboard, Dock, LegacySecrets, Notifications, System, Tray } from './desktop.ts'
import type { Dialogs } from './dialogs.ts'
import type { Bitmap, Images } from './images.ts'
import type { Menus } from './menus.ts'
import type { Messages } from './messages.ts'
import type { Pages } from './pages.ts'
import type { Guests } from './partitions.ts'
import type { MainWindow, WindowOptions } from './window.ts'

export interface ShellOptions {
  name: string
  /** The application's pages are known as `<scheme>://<host>/…`. */
  scheme: string
  host: string
  /** A square SVG or PNG file. */
  icon: string
  /** What the window shows before its page, and its rim. */
  backgroundColor: string
  /** One process at a time runs on this folder. Chromium's profile lies inside. */
  userDataFolder: string
  /** The browser to run, or a script that runs it. Without it, the usual names and places are tried. */
  chromium?: string
}

export interface Shell {
  readonly app: Application
  readonly pages: Pages
  readonly messages: Messages
  readonly guests: Guests
  readonly dialogs: Dialogs
  readonly menus: Menus
  readonly notifications: Notifications
  readonly dock: Dock
  readonly images: Images
  readonly clipboard: Clipboard
  readonly system: System
  readonly power: EventSource<PowerEvents>
  readonly legacySecrets: LegacySecrets
  /** Once for the life of the process. */
  createWindow(options: WindowOptions): MainWindow
  /** Returns nothing where the desktop has no tray. */
  createTray(icon: Bitmap): Promise<Tray | undefined>
}
