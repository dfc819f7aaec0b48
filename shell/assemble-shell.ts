import type { Chromium } from './chromium/chromium.ts'
import type { Profile } from './chromium/profile.ts'
import { savePageDownloads } from './desktop/downloads.ts'
import { images } from './desktop/images.ts'
import { PageClipboard } from './desktop/page-clipboard.ts'
import { PageDock } from './desktop/page-dock.ts'
import { PageMenus } from './desktop/page-menus.ts'
import { ShellNotifications } from './desktop/shell-notifications.ts'
import { createSystem } from './desktop/system.ts'
import { DialogHost } from './dialogs/dialog-host.ts'
import { ShellDialogs } from './dialogs/shell-dialogs.ts'
import { createGuests } from './guests/create-guests.ts'
import type { Shell, ShellOptions } from './interface/shell.ts'
import { ApplicationLife, type Ending } from './life/application-life.ts'
import type { Host } from './life/host.ts'
import type { InstanceLock } from './life/instance-lock.ts'
import { Power } from './life/power.ts'
import { MessageRoad } from './messages/message-road.ts'
import type { Addresses } from './pages/addresses.ts'
import type { PageServer } from './pages/page-server.ts'
import type { OperatingSystem } from './systems/operating-system.ts'
import { ChromiumWindow } from './window/chromium-window.ts'
import { servePageQuestions } from './window/page-questions.ts'
import { WindowHolder } from './window/window-holder.ts'

/** What exists before Chromium is started. */
interface ShellDependencies {
  options: ShellOptions
  host: Host
  system: OperatingSystem
  lock: InstanceLock
  profile: Profile
  addresses: Addresses
  server: PageServer
  chromium: Chromium
  ready: Promise<unknown>
}

export function assembleShell(dependencies: ShellDependencies): Shell {
  const { options, host, system, lock, profile, addresses, server, chromium, ready } = dependencies

  const app = new ApplicationLife({ platform: process.platform, ready, end })
  lock.events.on('knocked', () => app.events.emit('second-instance'))

  const power = new Power(() => app.exit(0))
  const stopHearingSignals = host.onEndSignal(() => power.tell('shutdown'))
  void system.watchPower?.(event => power.tell(event))

  const road = new MessageRoad(server, addresses)
  const holder = new WindowHolder()
  const dialogHost = new DialogHost({ chromium, addresses, system, holder })
  const dialogs = new ShellDialogs({ name: options.name, host: dialogHost, system, holder })
  servePageQuestions(server, holder)
  const { passingFolder } = profile
  chromium.forEachRun(browser => savePageDownloads(browser, { folder: passingFolder, dialogs, holder }))

  async function close(): Promise<void> {
    holder.window?.destroy()
    await chromium.close()
    for (const part of [power, road, server]) part.close()
    system.close?.()
    stopHearingSignals()
    lock.release()
  }

  function end(ending: Ending): void {
    // A part that fails to close must not keep the process alive without its window.
    close()
      .catch(error => console.error('The shell could not close in order:', error))
      .finally(() => host.end(ending))
  }

  return {
    app,
    power: power.events,
    pages: server,
    messages: road,
    guests: createGuests({ chromium, holder, windowOrigin: addresses.origin, passingFolder, quit: () => app.quit() }),
    dialogs,
    images,
    menus: new PageMenus(holder),
    notifications: new ShellNotifications({ appName: options.name, icon: options.icon, system, holder }),
    dock: new PageDock(holder, system.hasBadge),
    clipboard: new PageClipboard(holder),
    system: createSystem(system),
    // This shell has no way to the system's store. Saying `unavailable` would invite retries that can't succeed.
    legacySecrets: { decrypt: async () => ({ failure: 'decrypt-failed' }) },

    createWindow(windowOptions) {
      const ask = dialogs.askForPage.bind(dialogs)
      const quit = () => app.quit()
      const window = new ChromiumWindow(windowOptions, { chromium, addresses, road, system, ask, quit })
      app.adopt(window)
      holder.hold(window)
      // No system ends this process with its screen, so the application is asked to, after it has heard why.
      window.events.on('session-end', () => queueMicrotask(() => power.tell('shutdown')))
      return window
    },

    createTray: async icon => system.createTray?.(options.name, icon),
  }
}
