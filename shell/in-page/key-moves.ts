// A debugger's input borrows the focus. Chromium tells the page of that as if the user had turned to another program,
// for which it would close its menus and load its lists anew.

/** Which of the two events is on its way, for the scripts of both worlds. */
const mark = 'data-keys-move'
const longestMoveMs = 100

/** Called before the page's scripts run, since the window's own events reach their listeners in the order of these. */
export function hideKeyMoves(): void {
  for (const name of ['blur', 'focus'] as const) {
    addEventListener(name, event => {
      const marked = document.querySelector(`[${mark}=${name}]`)
      if (event.target !== window || !marked) return
      event.stopImmediatePropagation()
      marked.removeAttribute(mark)
    })
  }
}

/** For a change of the focus that takes the keys from the page, which Chromium tells of at once. */
export function unnoticed(moveFocus: () => void): void {
  const root = document.documentElement
  root.setAttribute(mark, 'blur')
  moveFocus()
  root.removeAttribute(mark)
}

/** Chromium moves the keys from page to page a moment after the focus, and one that comes earlier would go astray. */
export async function keysMove(name: 'focus' | 'blur'): Promise<void> {
  const root = document.documentElement
  root.setAttribute(mark, name)
  await new Promise<void>(resolve => {
    const observer = new MutationObserver(end)
    const timer = setTimeout(end, longestMoveMs)
    observer.observe(root, { attributeFilter: [mark] })
    function end(): void {
      observer.disconnect()
      clearTimeout(timer)
      resolve()
    }
  })
  root.removeAttribute(mark)
}
