/*
 * Tracks an element's client size, measuring it before the first paint and again whenever it is
 * resized.
 */
import { useLayoutEffect, useState } from 'react'
import { deepEqual } from '../layout/deep-equal.ts'
import type { Size } from '../layout/size.ts'

export function useClientSize(element: Element | null | undefined): Size | undefined {
  const [size, setSize] = useState<Size>()

  useLayoutEffect(() => {
    if (!element) return
    const measure = () => {
      const measured = { width: element.clientWidth, height: element.clientHeight }
      // Returning the old object for an equal size lets React skip the render.
      setSize(before => (deepEqual(before, measured) ? before : measured))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [element])

  // The state may still hold the size of an element that is gone.
  return element ? size : undefined
}
