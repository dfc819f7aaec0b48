import type { LocalPreviewBounds } from '../../../common/files/index.ts'
import { boundsInWindow, followSurface, isLaidOut } from '../../base/index.ts'

/** The page lies above the whole window, so it has to make way for these. */
const overlays = '.vrd-modal-backdrop, dialog[open], [popover]:popover-open, .vrd-menu-positioner:not([hidden])'

export function previewBoundsOf(placeholder: HTMLElement): LocalPreviewBounds {
  if (!isLaidOut(placeholder) || document.querySelector(overlays)) return { x: 0, y: 0, width: 0, height: 0 }
  return boundsInWindow(placeholder)
}

export function followPreviewBounds(
  placeholder: HTMLElement,
  signal: AbortSignal,
  report: (bounds: LocalPreviewBounds) => void,
): void {
  followSurface(placeholder, { measure: () => previewBoundsOf(placeholder), report }, signal)
}
