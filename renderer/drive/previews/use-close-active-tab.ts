/*
 * Gives the close button and the Escape key one way to close the active preview. While another tab
 * takes over, nothing more happens; once none is active, the focus returns to the listing. For
 * that, the focused element is remembered when the page announces a preview.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { isLaidOut } from '../../base/index.ts'
import { isComposing } from '../../ui/index.ts'
import { rowElement } from '../listing/row-element.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'

/** Closes the active tab, as Escape does too. After the last one the focus is back where a preview was opened. */
export function useCloseActiveTab(page: DrivePageStore): () => void {
  const { previews, listing, operations } = page
  const opener = useRef<Element>(null)

  function closeActiveTab() {
    if (previews.state.activeId) previews.close(previews.state.activeId)
    // `close` has already made a neighbour active if there was one, so the id is read again and
    // not kept from the line before.
    if (previews.state.activeId) return
    // Waits for the next frame, because the listing has to be laid out again before anything in it
    // can take the focus.
    requestAnimationFrame(() => {
      // The opener may have gone from the page or been hidden, in which case the name in the
      // selected file's row is tried.
      const candidates = [opener.current, rowElement(listing.state.selectedFile)?.querySelector('.vrd-drive-name')]
      const target = candidates.find(element => element && element !== document.body && isLaidOut(element))
      if (target instanceof HTMLElement) target.focus({ preventScroll: true })
    })
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
    // An open menu or dialog lies above the preview, so Escape is left to it.
    const isCovered = page.state.menu || document.querySelector('dialog[open]')
    if (page.state.active && previews.state.activeId && !operations.busy && !isCovered) closeActiveTab()
  })

  useEffect(() => {
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])

  useEffect(
    () =>
      page.notices.on('previewOpening', () => {
        // The preview's close button takes the focus when it appears, so the opener has to be
        // noted before that.
        opener.current = document.activeElement
      }),
    [page],
  )

  return closeActiveTab
}
