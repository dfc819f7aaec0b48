const mark = 'rgba(0, 0, 0, 0)'

/** For the guests' elements, where it is never seen. A text, because the build's CSS parser refuses the selector. */
export const inactiveWindowStyle = `.frame::selection:window-inactive { color: ${mark} }`

/** A document denies having the focus while a guest in it has, and only a style tells whether its window is active. */
export function guestHasFocus(): boolean {
  const focused = document.activeElement?.shadowRoot?.activeElement
  if (!(focused instanceof HTMLElement) || focused.localName !== 'controlledframe') return false
  // Chromium computes the style anew only when something else about it has changed.
  focused.style.setProperty('--looked-at', String(performance.now()))
  return getComputedStyle(focused, '::selection').color !== mark
}
