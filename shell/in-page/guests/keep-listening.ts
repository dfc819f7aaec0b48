const rollCall = 'shell-roll-call'

/** `document.open()` takes away every listener, also the shell's. Editors and print views write their pages that way. */
export function keepListening(listen: () => void): void {
  let isHeard = false
  const start = () => {
    addEventListener(rollCall, () => {
      isHeard = true
    })
    listen()
  }
  start()
  new MutationObserver(() => {
    isHeard = false
    dispatchEvent(new Event(rollCall))
    if (!isHeard) start()
  }).observe(document, { childList: true })
}
