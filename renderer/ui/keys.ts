import type { KeyboardEvent as ViewKeyboardEvent } from 'react'
import { hasShortcutKey } from './shortcuts.ts'

/** The key that confirms a candidate of an input method may arrive after the composition has ended, with this code. */
const inputMethodKeyCode = 229

/** Whether the key belongs to an input method, where Enter and Escape confirm or drop a candidate. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === inputMethodKeyCode
}

export function isEnter(event: ViewKeyboardEvent): boolean {
  return event.key === 'Enter' && !isComposing(event.nativeEvent)
}

export function isUndoKey(event: KeyboardEvent): boolean {
  const isPlain = !(event.defaultPrevented || isComposing(event) || event.repeat || event.altKey || event.shiftKey)
  return isPlain && event.key.toLowerCase() === 'z' && hasShortcutKey(event)
}

/** In a single line the browser would submit, also for the Enter that confirms an input method's candidate. */
export function keepComposingEnter(event: ViewKeyboardEvent): void {
  if (event.key === 'Enter' && isComposing(event.nativeEvent)) event.preventDefault()
}

/** Not every system makes a context menu event of Shift+F10. */
export function openMenuByKey(event: ViewKeyboardEvent): void {
  if (event.key !== 'F10' || !event.shiftKey) return
  event.preventDefault()
  event.target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
}
