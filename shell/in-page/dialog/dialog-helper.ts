// Runs in a dialog's window, in the shell's own world.

import type { DialogHelper } from '../../wire/dialog-helper.ts'
import { stopBrowserShortcuts } from '../browser-shortcuts.ts'
import { stopBrowserGestures } from '../stay-in-place.ts'
import { drawMessageBox } from './message-box.ts'
import { drawPathChooser } from './path-chooser.ts'

declare global {
  interface Window {
    setResizable?(resizable: boolean): Promise<void>
  }
}

stopBrowserShortcuts()
stopBrowserGestures()

const pressed = Promise.withResolvers<number>()

export default {
  drawMessageBox: view => drawMessageBox(view, pressed.resolve),
  // A dialog that can be resized works as well.
  fixSize: () => void window.setResizable?.(false).catch(() => {}),
  pressedButton: () => pressed.promise,
  askPathChooser: view => new Promise(resolve => drawPathChooser(view, resolve)),
} satisfies DialogHelper
