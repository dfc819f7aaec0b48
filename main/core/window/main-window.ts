import { findWebAddress } from '../../../common/browser/index.ts'
import type { MainWindow, MenuItem, Shell } from '../../../shell/index.ts'
import { builtVariant, windowTitle } from '../app-identity.ts'
import type { Push } from '../bridge/channel-types.ts'
import type { DesktopCore } from '../desktop-core.ts'
import { endWithSystem, type StopDependencies } from '../lifecycle/quit.ts'

export type MainWindowDependencies = StopDependencies & Pick<DesktopCore, 'mainWindow' | 'push'>

const presenceEvents = ['show', 'hide', 'minimize', 'restore', 'focus', 'blur'] as const
const fullScreenEvents = ['enter-full-screen', 'leave-full-screen', 'dom-ready'] as const

/** For `npm run colleague`. In the middle of the screen, the window would hide the first application's. */
const besideTheFirst = { x: 0, y: 0, width: 900, height: 700 }

/** Makes the one window. Closing it sends it to the background: only a quit ends the application. */
export function createMainWindow(
  core: MainWindowDependencies,
  preload: string,
  tray: { canRestore: boolean },
): MainWindow {
  const { shell, state, presence, mainWindow, push } = core
  const window = shell.createWindow({ width: 1240, height: 820, minWidth: 640, minHeight: 650, preload })
  if (!builtVariant.packaged && process.argv.includes('--second-window')) window.setBounds(besideTheFirst)
  mainWindow.hold(window)

  window.events.on('close', event => {
    if (!state.quitting && presence.close(tray.canRestore)) event.preventDefault()
  })
  for (const name of presenceEvents) window.events.on(name, presence.publish)
  window.events.on('link-context-menu', ({ url, ...point }) => {
    const items = linkMenu(shell, url)
    if (items) shell.menus.popup(items, point)
  })
  keepTitle(window, windowTitle(builtVariant))
  relayFullScreen(window, push)
  followSessionEnd(window, core)
  return window
}

/** All editions share the same pages, so a page doesn't know its own title. */
function keepTitle(window: MainWindow, title: string): void {
  window.events.on('dom-ready', () => {
    // A page that is gone already needs no title.
    window.evaluate(`document.title = ${JSON.stringify(title)}`).catch(() => {})
  })
}

function relayFullScreen(window: MainWindow, push: Push): void {
  for (const name of fullScreenEvents) {
    window.events.on(name, () => push('vrd:window-fullscreen', window.isFullScreen()))
  }
}

function followSessionEnd(window: MainWindow, core: StopDependencies): void {
  const { state, presence } = core
  window.events.on('query-session-end', () => presence.setPhase('osEnding'))
  window.events.on('session-end', () => void endWithSystem(core))
  window.events.on('focus', () => {
    // Nothing tells that the end of the session was called off, except that the user is back.
    if (!state.quitting && presence.presence().phase === 'osEnding') presence.setPhase('running')
  })
}

function linkMenu({ system, clipboard }: Shell, address: string): MenuItem[] | undefined {
  const link = findWebAddress(address)
  if (!link) return undefined
  // The menu is gone by then, and the user sees that nothing happened.
  const ignore = () => {}
  return [
    { label: '在系统浏览器打开', click: () => void system.openExternal(link).catch(ignore) },
    { label: '复制链接', click: () => void clipboard.writeText(link).catch(ignore) },
  ]
}
