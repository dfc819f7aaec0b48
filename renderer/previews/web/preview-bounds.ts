import type { LocalPreviewBounds } from '../../../common/files/index.ts'
import { isLaidOut } from '../../base/index.ts'

/** The page lies above the whole window, so it has to make way for these. */
const overlays = '.vrd-modal-backdrop, dialog[open], [popover]:popover-open, .vrd-menu-positioner:not([hidden])'

export function previewBoundsOf(placeholder: HTMLElement): LocalPreviewBounds {
  if (!isLaidOut(placeholder) || document.querySelector(overlays)) return { x: 0, y: 0, width: 0, height: 0 }
  const { left, top, width, height } = placeholder.getBoundingClientRect()
  return {
    x: Math.max(0, left),
    y: Math.max(0, top),
    width: Math.max(0, Math.min(width, innerWidth - left)),
    height: Math.max(0, Math.min(height, innerHeight - top)),
  }
}

/** Reports the bounds in the next frame, and after that whenever they differ, at most once a frame. */
export function followPreviewBounds(
  placeholder: HTMLElement,
  signal: AbortSignal,
  report: (bounds: LocalPreviewBounds) => void,
): void {
  let reported = ''
  let frame = 0
  const measure = () => {
    frame = 0
    const bounds = previewBoundsOf(placeholder)
    if (JSON.stringify(bounds) !== reported) report(bounds)
    reported = JSON.stringify(bounds)
  }
  const schedule = () => {
    frame ||= requestAnimationFrame(measure)
  }

  const sizes = new ResizeObserver(schedule)
  const changes = new MutationObserver(schedule)
  sizes.observe(placeholder)
  changes.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'style', 'open', 'hidden'],
  })
  for (const name of ['scroll', 'toggle', 'resize']) window.addEventListener(name, schedule, { capture: true, signal })
  signal.addEventListener('abort', () => {
    sizes.disconnect()
    changes.disconnect()
    cancelAnimationFrame(frame)
  })
  schedule()
}
