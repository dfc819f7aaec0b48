import { mkdir, writeFile } from 'node:fs/promises'
import type { Server } from 'node:net'
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Tray } from '../../interface/desktop.ts'
import type { Bitmap } from '../../interface/images.ts'
import type {
  FileDialogRequest,
  NativeWindow,
  NotificationRequest,
  OperatingSystem,
  PowerEvent,
} from '../operating-system.ts'
import { runOpener } from '../run-opener.ts'
import { BusNotifications } from './bus-notifications.ts'
import { Bus } from './dbus/bus.ts'
import { showPortalDialog } from './file-portal.ts'
import { takeFolderLock } from './folder-lock.ts'
import { watchLoginManager, watchScreenSaver } from './power-signals.ts'
import { StatusIcon } from './status-icon.ts'
import { X11Windows } from './x11-windows.ts'

const fileManager = {
  service: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
}
const systemBus = 'unix:path=/var/run/dbus/system_bus_socket'
const menuTools = ['xdg-desktop-menu', 'xdg-icon-resource']

export class Linux implements OperatingSystem {
  readonly appDataFolder: string
  readonly chromiumPlaces = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  readonly titleBarSpace = { left: 0, right: 100, height: 28 }
  readonly hasBadge = false
  private readonly buses = new Set<Bus>()
  private sharedBus: Promise<Bus> | undefined
  private notifications: BusNotifications | undefined
  private screen: X11Windows | undefined

  constructor(private readonly env: NodeJS.ProcessEnv) {
    this.appDataFolder = env.XDG_CONFIG_HOME || join(homedir(), '.config')
  }

  /** Not by an abstract socket, whose name any other user could take first. */
  takeLock(folder: string): Promise<Server | undefined> {
    return takeFolderLock(folder)
  }

  open(target: string): Promise<void> {
    return runOpener('xdg-open', [target], this.env)
  }

  async showInFolder(path: string): Promise<void> {
    try {
      const bus = await this.sessionBus()
      await bus.call(fileManager, 'ShowItems', 'ass', [[pathToFileURL(path).href], ''])
    } catch {
      // Without a file manager on the bus, the folder opens with nothing selected.
      await this.open(dirname(path))
    }
  }

  async prepareChromium(profileFolder: string) {
    // With the real tools, installing the application adds a menu entry that starts Chromium without this process.
    const idleTools = join(profileFolder, 'idle-tools')
    await mkdir(idleTools, { recursive: true })
    await Promise.all(menuTools.map(tool => writeFile(join(idleTools, tool), '#!/bin/sh\n', { mode: 0o700 })))
    return {
      // Under Wayland nobody can hide another program's window, so X11 is preferred there too.
      flags: this.env.DISPLAY ? ['--ozone-platform=x11'] : [],
      env: { PATH: idleTools + delimiter + (this.env.PATH ?? ''), ...utf8Locale(this.env) },
    }
  }

  claimNewWindow(chromiumPid: number): Promise<NativeWindow | undefined> {
    this.screen ??= new X11Windows(this.env)
    return this.screen.claimNew(chromiumPid)
  }

  async showFileDialog(request: FileDialogRequest, parent: NativeWindow | undefined): Promise<string[] | undefined> {
    try {
      return await showPortalDialog(await this.sessionBus(), request, parent)
    } catch {
      // There is no bus or no portal, and the shell has dialogs of its own.
      return undefined
    }
  }

  async createTray(name: string, icon: Bitmap): Promise<Tray | undefined> {
    // On a connection of its own: closing that is the only way to take an icon out of the tray.
    const bus = await this.connect(this.sessionAddress()).catch(() => undefined)
    return bus && StatusIcon.show(bus, name, icon)
  }

  async showNotification(request: NotificationRequest): Promise<(() => void) | undefined> {
    try {
      const bus = await this.sessionBus()
      this.notifications ??= new BusNotifications(bus)
      return await this.notifications.show(request)
    } catch {
      // There is no bus or no such service, and Chromium can draw notifications itself.
      return undefined
    }
  }

  async watchPower(tell: (event: PowerEvent) => void): Promise<void> {
    // Either bus may be missing, and then has nothing to tell.
    await Promise.allSettled([
      this.connect(this.env.DBUS_SYSTEM_BUS_ADDRESS ?? systemBus).then(bus => watchLoginManager(bus, tell)),
      this.sessionBus().then(bus => watchScreenSaver(bus, tell)),
    ])
  }

  close(): void {
    this.screen?.close()
    this.notifications?.close()
    for (const bus of this.buses) bus.close()
  }

  private sessionAddress(): string {
    return this.env.DBUS_SESSION_BUS_ADDRESS ?? `unix:path=${this.env.XDG_RUNTIME_DIR}/bus`
  }

  private sessionBus(): Promise<Bus> {
    this.sharedBus ??= this.connect(this.sessionAddress())
    return this.sharedBus
  }

  private async connect(address: string): Promise<Bus> {
    const bus = await Bus.connect(address)
    this.buses.add(bus)
    return bus
  }
}

/** In any other locale Chromium drops every file whose name isn't ASCII. */
function utf8Locale({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '') ? {} : { LC_ALL: 'C.UTF-8' }
}
