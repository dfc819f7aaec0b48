/**
 * For a first click that moves its own target away: acts on the second click of a double click, wherever it lands, and
 * keeps it from what lies there now.
 */
export function onSecondClick(act: () => void): void {
  function take(event: MouseEvent): boolean {
    if (event.detail !== 2 || event.button !== 0) return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }
  function press(event: MouseEvent) {
    if (!take(event)) return
    window.addEventListener('click', take, { capture: true, once: true })
    act()
  }
  window.addEventListener('mousedown', press, { capture: true, once: true })
}
