import { type RefCallback, type RefObject, useCallback } from 'react'

/** Returns the ref for a strip that a plain wheel should scroll sideways. `held` receives the strip as well. */
export function useWheelToHorizontalScroll<Strip extends HTMLElement>(
  held?: RefObject<Strip | null>,
): RefCallback<Strip> {
  return useCallback(
    (strip: Strip) => {
      const onWheel = (event: WheelEvent) => scrollSideways(strip, event)
      // React listens to the wheel passively, and so can't keep the page from scrolling too.
      strip.addEventListener('wheel', onWheel, { passive: false })
      if (held) held.current = strip
      return () => {
        strip.removeEventListener('wheel', onWheel)
        if (held) held.current = null
      }
    },
    [held],
  )
}

function scrollSideways(strip: HTMLElement, event: WheelEvent): void {
  if (event.defaultPrevented || event.ctrlKey || event.metaKey) return
  if (strip.scrollWidth <= strip.clientWidth + 1 || Math.abs(event.deltaX) >= Math.abs(event.deltaY)) return
  event.preventDefault()
  strip.scrollLeft += event.deltaY * pixelsPerUnit(strip, event.deltaMode)
}

function pixelsPerUnit(strip: HTMLElement, deltaMode: number): number {
  if (deltaMode === WheelEvent.DOM_DELTA_PAGE) return strip.clientWidth
  if (deltaMode === WheelEvent.DOM_DELTA_LINE) return Number.parseFloat(getComputedStyle(strip).lineHeight) || 16
  return 1
}
