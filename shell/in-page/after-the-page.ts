/**
 * Hears an event after the page's own listeners, also when one of them stops it on its way. Editors ignore a key whose
 * default is already prevented, so the shell must not be first.
 */
export function afterThePage<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
): void {
  addEventListener(
    name,
    event => {
      const heard = new AbortController()
      const hearIfLast = (passing: Event) => {
        if (passing !== event || !(event.cancelBubble || event.currentTarget === window)) return
        heard.abort()
        listener(event)
      }
      for (const stop of event.composedPath()) {
        for (const capture of [true, false]) stop.addEventListener(name, hearIfLast, { capture, signal: heard.signal })
      }
      setTimeout(() => heard.abort())
    },
    { capture: true },
  )
}
