import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopSection } from '../../../common/presence.ts'
import type { Emitter } from '../../../lib/pure/emitter.ts'
import type { DesktopCore } from '../desktop-core.ts'
import type { DesktopNotices } from '../notices/desktop-notices.ts'
import { createMainWindow, type MainWindowDependencies } from './main-window.ts'
import { TrayController } from './tray-controller.ts'
import { WindowPreferences } from './window-preferences.ts'

interface OpenWindowDependencies extends MainWindowDependencies, Pick<DesktopCore, 'paths'> {
  iconPath: string
  desktopNotices: Pick<DesktopNotices, 'openNewest'>
  unreadMessages: Emitter<{ change: [count: number] }>
}

export async function loadWindowPreferences({ paths, shutdown }: Pick<DesktopCore, 'paths' | 'shutdown'>) {
  const windowPreferences = new WindowPreferences(join(paths.userData, 'window-preferences.json'))
  await windowPreferences.load()
  shutdown.add('window-preferences', () => windowPreferences.flush())
  return { windowPreferences }
}

export function followScreenLock({ shell, presence }: Pick<DesktopCore, 'shell' | 'presence'>): void {
  shell.power.on('lock-screen', () => presence.setSessionActive(false))
  shell.power.on('unlock-screen', () => presence.setSessionActive(true))
}

export async function openMainWindow(dependencies: OpenWindowDependencies) {
  const { shell, paths, state, presence, push, shutdown, desktopNotices, unreadMessages, iconPath } = dependencies

  function navigate(section: DesktopSection) {
    if (state.isShuttingDown) return
    presence.show()
    if (section === 'collaboration') void desktopNotices.openNewest()
    else push('vrd:desktop-navigate', section)
  }

  const tray = new TrayController({ shell, show: presence.show, navigate })
  unreadMessages.on('change', count => tray.unread(count))
  shutdown.add('tray', () => tray.close())
  const preload = await readFile(join(paths.code, 'bridge/window.js'), 'utf8')
  const window = createMainWindow(dependencies, preload, tray)
  // The page doesn't wait for the desktop's panel to answer.
  void tray.start(iconPath)
  return { tray, window }
}
