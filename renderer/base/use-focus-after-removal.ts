import { type RefObject, useEffect } from 'react'

/** Called while an element loses the focus. What it returns is called once that element has gone. */
type FindSuccessor = (leaving: HTMLElement, container: HTMLElement) => () => HTMLElement | null | undefined

/** What goes with the focus, such as a deleted row, leaves it to its successor. `findSuccessor` has to stay the same. */
export function useFocusAfterRemoval(ref: RefObject<HTMLElement | null>, findSuccessor: FindSuccessor): void {
  useEffect(() => {
    const container = ref.current
    async function onFocusOut({ target }: FocusEvent) {
      if (!container || !(target instanceof HTMLElement)) return
      const successor = findSuccessor(target, container)
      await new Promise(requestAnimationFrame)
      if (!target.isConnected && document.activeElement === document.body) successor()?.focus({ preventScroll: true })
    }
    // React is deaf to events while it removes elements.
    container?.addEventListener('focusout', onFocusOut)
    return () => container?.removeEventListener('focusout', onFocusOut)
  }, [ref, findSuccessor])
}
