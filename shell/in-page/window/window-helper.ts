// Runs in every frame of the main window, in the shell's own world. Only the main frame is called and heard.

import type { WindowHelper } from '../../wire/window-helper.ts'
import { onQuitKey, stopBrowserShortcuts } from '../browser-shortcuts.ts'
import { guestHasFocus } from '../guests/guest-focus.ts'
import { hideKeyMoves } from '../key-moves.ts'
import { report } from '../report.ts'
import { guardMainFrame, stopBrowserGestures } from '../stay-in-place.ts'
import { copyImageAt } from './clipboard.ts'
import { createFileDrag } from './file-drag.ts'
import { chooseFiles } from './file-input.ts'
import { createInputBlock } from './input-block.ts'
import { createMenus } from './menus.ts'
import { createNotifications } from './notifications.ts'

const blockInput = createInputBlock()
let touchedAt = performance.now()
stopBrowserShortcuts()
stopBrowserGestures()

if (window === top) {
  guardMainFrame()
  onQuitKey(() => report({ kind: 'quit-key' }))
  // The debugging protocol has no events for a window's state, so the page says when it is worth asking.
  for (const name of ['focus', 'blur', 'resize', 'visibilitychange']) {
    addEventListener(name, () => report({ kind: 'changed' }))
  }
  hideKeyMoves()
  // Movements don't count: Chromium reports one whenever something moves below a mouse that lies still.
  for (const name of ['pointerdown', 'wheel', 'keydown']) {
    addEventListener(name, noteTouch, { capture: true, passive: true })
  }
}

function noteTouch({ timeStamp }: Event): void {
  touchedAt = timeStamp
}

export default {
  look: () => ({
    focused: document.hasFocus() || guestHasFocus(),
    width: innerWidth,
    height: innerHeight,
    untouchedMs: performance.now() - touchedAt,
  }),
  readText: () => navigator.clipboard.readText(),
  writeText: text => navigator.clipboard.writeText(text),
  setBadge: count => navigator.setAppBadge(count),
  blockInput,
  copyImageAt,
  chooseFiles,
  ...createMenus(),
  ...createNotifications(),
  ...createFileDrag(),
} satisfies WindowHelper
