// A whole application on the shell: npm run shell-example [-- user-data folder]

import { resolve } from 'node:path'
import { startShell } from '../index.ts'
import { toggleGuest } from './guest.ts'
import preload from './page.ts?script'

/**
 * The buttons are missing here because the preload adds them. The heading is the handle by which
 * the window is dragged.
 */
const page = `<!doctype html><title>Example</title>
  <style>body { font: 14px sans-serif } h1 { app-region: drag } button { margin: 4px }</style>
  <h1>Example</h1>`

const userDataFolder = resolve(process.argv[2] ?? 'out/shell-example/data')
/**
 * Resolved from the working directory, so the example has to be started in the project's root
 * folder.
 */
const icon = resolve('shell/example/icon.svg')
const shell = await startShell({
  name: 'Example',
  scheme: 'app',
  host: 'main',
  icon,
  backgroundColor: '#ffffff',
  userDataFolder,
  chromium: process.env.VIRELO_CHROMIUM,
})
// The instance that runs already has been told.
if (!shell) process.exit(0)

const { app, dialogs, messages } = shell
const window = shell.createWindow({ width: 720, height: 420, minWidth: 400, minHeight: 300, preload })
/**
 * Goes to the page of this window alone, where the preload listens for `told`.
 */
const tell = (text: string) => messages.push(window.pageId, 'told', text)
const menu = [
  { label: 'Say hello', click: () => tell('hello') },
  'separator' as const,
  { label: 'Quit', click: () => app.quit() },
]

/**
 * The keys are both the labels of the buttons and the names that come back with `try`. What an
 * ability returns is the answer that the page prints.
 */
const abilities: Record<string, () => unknown> = {
  'Message box': () => dialogs.showMessageBox({ type: 'question', message: 'Go on?', buttons: ['No', 'Yes'] }),
  'Open files': () => dialogs.showOpenDialog({ kind: 'file', title: 'Open files', multiple: true }),
  'Choose a folder': () => dialogs.showOpenDialog({ kind: 'folder', title: 'Choose a folder' }),
  Save: () => dialogs.showSaveDialog({ title: 'Save', defaultPath: 'table.csv' }),
  Menu: () => shell.menus.popup(menu, { x: 40, y: 120 }).closed,
  Notification: () => {
    shell.notifications.show({ title: 'Example', body: 'Click me' }).events.on('click', () => window.focus())
  },
  Clipboard: () => shell.clipboard.readText(),
  'Show the icon file': () => shell.system.showInFolder(icon),
  Tray: async () => {
    // 24 × 24 pixels of four bytes make 2304 bytes, and 255 in each gives an opaque white square.
    // Where no tray is to be had, the result is `undefined`.
    const tray = await shell.createTray({ width: 24, height: 24, pixels: new Uint8Array(24 * 24 * 4).fill(255) })
    tray?.setMenu(menu)
    return tray ? 'shown' : 'not available'
  },
  'Guest page': toggleGuest(shell, window, tell),
  'Full screen': () => window.setFullScreen(!window.isFullScreen()),
  // The folder is passed on as the argument that is read at the top, so the next start finds the
  // same data.
  Restart: () => {
    app.relaunch([userDataFolder])
    app.quit()
  },
}

// The page and both handlers are set up before the window loads, since the preload asks for
// `abilities` as soon as the document is there.
shell.pages.serve(() => ({ status: 200, type: 'text/html', body: page }))
messages.handle('abilities', () => Object.keys(abilities))
messages.handle('try', name => abilities[String(name)]?.())
app.events.on('second-instance', () => tell('Started a second time'))
app.events.on('window-all-closed', () => app.quit())

// The scheme and the host are those given to `startShell`.
await window.load('app://main/index.html')
console.log(`Running as process ${process.pid}`)
