import type { GuestHelper } from '../../wire/guest-helper.ts'
import { afterThePage } from '../after-the-page.ts'
import { isMac } from '../platform.ts'
import { report } from './report.ts'

const keyEvents = [
  ['keydown', 'keyDown'],
  ['keyup', 'keyUp'],
] as const

const mouseEvents = [
  ['mousedown', 'mouseDown'],
  ['mouseup', 'mouseUp'],
  ['wheel', 'mouseWheel'],
] as const

/** Ahead of the page's listeners, and deaf to the events that its scripts make. */
function beforeThePage<Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) {
  addEventListener(name, event => event.isTrusted && listener(event), { capture: true })
}

export function reportInput(): void {
  for (const [name, type] of keyEvents) {
    beforeThePage(name, ({ key, isComposing }) => report({ kind: 'input', input: { type, key, isComposing } }))
  }
  for (const [name, type] of mouseEvents) {
    beforeThePage(name, ({ button, x, y }) => report({ kind: 'input', input: { type, button, x, y } }))
  }
  for (const name of ['focus', 'blur'] as const) {
    beforeThePage(name, event => event.target === window && report({ kind: 'focus', hasFocus: document.hasFocus() }))
  }
}

/** The page stands still while Chromium's print dialog is open. */
export function reportPrinting(): void {
  beforeThePage('beforeprint', () => report({ kind: 'printing', isPrinting: true }))
  beforeThePage('afterprint', () => report({ kind: 'printing', isPrinting: false }))
}

export function takeShortcuts(shortcuts: Parameters<GuestHelper['start']>[0]): void {
  beforeThePage('keydown', event => {
    if (event.isComposing || event.altKey || !(isMac ? event.metaKey : event.ctrlKey)) return
    const pressed = { key: event.key.toLowerCase(), shift: event.shiftKey }
    if (!shortcuts.some(({ key, shift = pressed.shift }) => key === pressed.key && shift === pressed.shift)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    report({ kind: 'shortcut', ...pressed })
  })
}

/** Chromium's own menu would offer its developer tools. */
export function takeContextMenu(): void {
  afterThePage('contextmenu', event => {
    if (!event.isTrusted || event.defaultPrevented) return
    event.preventDefault()
    const path = event.composedPath()
    report({
      kind: 'context-menu',
      screenX: event.screenX,
      screenY: event.screenY,
      linkUrl: path.find(stop => stop instanceof HTMLAnchorElement)?.href ?? '',
      selectedText: String(getSelection() ?? ''),
      isEditable: path[0] instanceof Element && path[0].matches(':read-write'),
    })
  })
}
