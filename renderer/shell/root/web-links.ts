import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

/** Hands every click on a web address that no view has taken to `open`, instead of letting the window go there. */
export function interceptWebLinks(open: (url: string) => void): Unsubscribe {
  function onClick(event: MouseEvent) {
    if (event.defaultPrevented) return
    const anchor = event.target instanceof Element ? event.target.closest('a[href]') : null
    if (!(anchor instanceof HTMLAnchorElement) || !/^https?:/.test(anchor.href)) return
    event.preventDefault()
    open(anchor.href)
  }

  document.addEventListener('click', onClick)
  return () => document.removeEventListener('click', onClick)
}
