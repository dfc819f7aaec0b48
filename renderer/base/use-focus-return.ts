import { useEffect } from 'react'

/**
 * A button that is disabled while its action runs loses the focus, and a dialog that opens meanwhile has no opener to
 * return it to. So the page returns it, once it can be used again, or else to what has taken its place.
 */
export function useFocusReturn(isBlocked: boolean): void {
  useEffect(() => {
    const control = document.activeElement
    if (!isBlocked || !(control instanceof HTMLElement)) return
    const { parentElement: place } = control
    return () => {
      const heir = control.isConnected ? control : place?.querySelector<HTMLElement>('button:enabled')
      if (document.activeElement === document.body) heir?.focus({ preventScroll: true })
    }
  }, [isBlocked])
}
