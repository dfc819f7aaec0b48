import { type RefObject, useEffect } from 'react'

/** A row that goes with the focus, into the recycle bin for example, leaves it to the row that takes its place. */
export function useFocusAfterRemoval(panel: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = panel.current
    async function onFocusOut({ target }: FocusEvent) {
      const row = target instanceof Element ? target.closest('tr') : null
      const body = row?.closest('tbody')
      if (!row || !body) return
      const { sectionRowIndex } = row
      await new Promise(requestAnimationFrame)
      if (row.isConnected || document.activeElement !== document.body) return
      const next = body.rows[sectionRowIndex] ?? body.rows[body.rows.length - 1]
      next?.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true })
    }
    // React is deaf to events while it removes elements.
    element?.addEventListener('focusout', onFocusOut)
    return () => element?.removeEventListener('focusout', onFocusOut)
  }, [panel])
}
