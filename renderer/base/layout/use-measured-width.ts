/*
 * Keeps a view told of an element's inner width, through a layout effect and a ResizeObserver that
 * share one measuring function.
 */
import { type RefObject, useLayoutEffect, useState } from 'react'

/** The element's width. While it is hidden, the last one stands. */
export function useMeasuredWidth(element: RefObject<HTMLElement | null>, untilMeasured: number): number {
  const [width, setWidth] = useState(untilMeasured)

  useLayoutEffect(() => {
    const measured = element.current
    if (!measured) return
    const measure = () => measured.clientWidth > 0 && setWidth(measured.clientWidth)
    // Measuring here, before the browser paints, keeps the assumed width from showing first.
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(measured)
    return () => observer.disconnect()
  }, [element])

  return width
}
