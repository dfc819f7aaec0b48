import { type RefObject, useEffect } from 'react'

/**
 * A name field that goes with the focus leaves it to the selected row, which is the renamed one. So does a row, into the
 * trash for example, or else it leaves it to the row that takes its place.
 */
export function useFocusAfterRemoval(viewport: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const tree = viewport.current
    const rows = () => [...(tree?.querySelectorAll<HTMLElement>('[data-file-path]') ?? [])]
    async function onFocusOut({ target }: FocusEvent) {
      if (!(target instanceof HTMLElement)) return
      const place = rows().indexOf(target)
      await new Promise(requestAnimationFrame)
      if (target.isConnected || document.activeElement !== document.body) return
      const selected = rows().find(row => row.ariaCurrent === 'true')
      const next = selected ?? (place < 0 ? undefined : (rows()[place] ?? rows().at(-1)))
      next?.focus({ preventScroll: true })
    }
    // React is deaf to events while it removes elements.
    tree?.addEventListener('focusout', onFocusOut)
    return () => tree?.removeEventListener('focusout', onFocusOut)
  }, [viewport])
}
