/** The message box has the focus from the start, and each blink draws a frame, for as long as the window stands open. */
const blinkingMs = 10_000

/** As in the desktop's own programs, a caret that nobody uses stops blinking. */
export function calmCaret(): void {
  let timer: number | undefined
  let calmed: HTMLElement | undefined
  const wake = () => {
    clearTimeout(timer)
    calmed?.style.removeProperty('caret-animation')
    calmed = undefined
    timer = setTimeout(calm, blinkingMs)
  }
  const calm = () => {
    if (!(document.activeElement instanceof HTMLElement)) return
    calmed = document.activeElement
    calmed.style.setProperty('caret-animation', 'manual')
  }
  for (const event of ['focusin', 'keydown', 'pointerdown']) addEventListener(event, wake, { capture: true })
}
