import { useEffect } from 'react'

/**
 * A button that is disabled while its action runs loses the focus, and a dialog that opens meanwhile has no opener to
 * return it to. So the page returns it, once it can be used again.
 */
export function useFocusReturn(isBlocked: boolean): void {
  useEffect(() => {
    const control = document.activeElement
    if (!isBlocked || !(control instanceof HTMLElement)) return
    return () => {
      if (document.activeElement === document.body) control.focus({ preventScroll: true })
    }
  }, [isBlocked])
}
