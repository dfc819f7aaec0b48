import { type RefObject, useEffect, useRef } from 'react'
import { boundsInWindow, followSurface, isLaidOut, useStore } from '../base/index.ts'
import { type BrowserChromeStore, hiddenSurface } from './browser-chrome-store.ts'

const modals = 'dialog[open], [role=dialog][aria-modal=true]'
const floating = ':popover-open, .vrd-menu-positioner:not([hidden])'

/** Returns the ref for the element over which the desktop is to lay the page, and keeps the desktop told about it. */
export function usePresentedSurface(
  store: BrowserChromeStore,
  { visible, blocked }: { visible: boolean; blocked: boolean },
): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null)
  const ownerEpoch = useStore(store, ({ task }) => task?.ownerEpoch)

  useEffect(() => {
    const surface = ref.current
    if (!ownerEpoch || !surface) return
    if (!visible) return void store.send(hiddenSurface)
    const following = new AbortController()
    const measure = () => ({
      visible: isLaidOut(surface),
      obscured: blocked || isViewObscured(surface),
      bounds: boundsInWindow(surface),
    })
    followSurface(surface, { measure, report: shown => store.send({ kind: 'present', ...shown }) }, following.signal)
    return () => following.abort()
  }, [store, ownerEpoch, visible, blocked])

  return ref
}

/**
 * A site's question in the surface doesn't count: the desktop hides the page for it, and shows it again before the site
 * gets the answer. Nor do shadow roots: the desktop's own menus are dialogs in one, and stand over the page.
 */
function isViewObscured(surface: HTMLElement): boolean {
  const view = surface.getBoundingClientRect()
  const overlaps = ({ left, right, top, bottom, width, height }: DOMRect) =>
    width > 0 && height > 0 && left < view.right && right > view.left && top < view.bottom && bottom > view.top
  return (
    [...document.querySelectorAll(modals)].some(modal => !surface.contains(modal) && isLaidOut(modal)) ||
    [...document.querySelectorAll(floating)].some(panel => overlaps(panel.getBoundingClientRect()))
  )
}
