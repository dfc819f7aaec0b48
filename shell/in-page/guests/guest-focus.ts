/** What `stage.css` gives a guest's selection while another window is in front. */
const INACTIVE_MARK = 'rgba(0, 0, 0, 0)'

/** A document denies having the focus while a guest in it has, and only a style tells whether its window is active. */
export function guestHasFocus(): boolean {
  const focused = document.activeElement?.shadowRoot?.activeElement
  return focused?.localName === 'controlledframe' && getComputedStyle(focused, '::selection').color !== INACTIVE_MARK
}
