/*
 * Holds the startup steps around the main window: its saved preferences, the screen lock, the tray
 * and the first contact with the page. Each step takes what earlier ones have made and returns
 * what it adds. The tray comes before the window, which is created with it, and its icon is
 * started only after the page has answered.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopSection } from '../../common/presence.ts'
import { createMainWindow, type DesktopCore, TrayController, WindowPreferences } from '../core/index.ts'
import type { Notifiers } from './notifier-steps.ts'
import { type PushSources, wirePushes } from './push-table.ts'

export async function loadWindowPreferences({ paths, shutdown }: DesktopCore) {
  const windowPreferences = new WindowPreferences(join(paths.userData, 'window-preferences.json'))
  await windowPreferences.load()
  // Added once loading has succeeded, so preferences that failed to load are never flushed.
  shutdown.add('window-preferences', () => windowPreferences.flush())
  return { windowPreferences }
}

export function followScreenLock({ shell, presence }: DesktopCore): void {
  shell.power.on('lock-screen', () => presence.setSessionActive(false))
  shell.power.on('unlock-screen', () => presence.setSessionActive(true))
}

export async function openMainWindow(made: PushSources & Notifiers) {
  const { shell, paths, state, presence, push, shutdown } = made

  // Shows the window first. Collaboration opens the newest notice instead of sending the page to a
  // section, and nothing happens once shutdown has begun.
  function navigate(section: DesktopSection) {
    if (state.isShuttingDown) return
    presence.show()
    if (section === 'collaboration') void made.desktopNotices.openNewest()
    else push('vrd:desktop-navigate', section)
  }

  const tray = new TrayController({ shell, show: presence.show, navigate })
  made.unreadMessages.on('change', count => tray.unread(count))
  shutdown.add('tray', () => tray.close())
  wirePushes(made)
  const preload = await readFile(join(paths.code, 'bridge/window.js'), 'utf8')
  return { tray, window: createMainWindow(made, preload, tray) }
}

export async function greetPage(made: DesktopCore & { tray: TrayController; iconPath: string }) {
  const pageIsUp = await made.mainWindow.windowHandshake()
  // Drawing the tray's icon takes a picture library, which the first page shouldn't wait for.
  void made.tray.start(made.iconPath)
  return { pageIsUp }
}
