/*
 * Draws a message box and tells which button was chosen by its index in `view.buttons`. Escape
 * counts as pressing `cancelId`.
 */
import type { MessageBoxView } from '../../wire/dialog-helper.ts'
import { button, element } from '../element.ts'
import { drawFrame } from './dialog-frame.ts'

const marks = { info: 'i', question: '?', warning: '!' }

/** Returns the height that the box needs. */
export function drawMessageBox(view: MessageBoxView, press: (index: number) => void): number {
  const buttons = view.buttons.map((label, index) =>
    button(label, () => press(index), { className: index === view.defaultId ? 'control default' : 'control' }),
  )
  const detail = element('p', { hidden: !view.detail }, view.detail)
  const message = element(
    'div',
    { className: 'message' },
    element('span', { className: `mark ${view.type}`, ariaHidden: 'true' }, marks[view.type]),
    element('h1', {}, view.message),
    detail,
  )
  const box = element(
    'main',
    { role: 'alertdialog', ariaLabel: view.message, ariaDescribedByElements: [detail] },
    message,
    element('footer', {}, ...buttons),
  )
  drawFrame(view.title, box, () => press(view.cancelId))
  // Works only after `drawFrame`, because an element outside the document can't take the focus.
  buttons[view.defaultId]?.focus()
  // Adds what the message has to scroll: a box of 200 whose message shows 80 of its 120 needs 240.
  return box.offsetHeight + message.scrollHeight - message.clientHeight
}
