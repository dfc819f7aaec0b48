import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import type { Point } from '../../base/index.ts'

/**
 * Moves a place with the pointer. `moveTo` holds it within its bounds, and is also called with the present place when
 * the window or the `measured` element changes its size.
 */
export function useClampedDrag(place: Point, moveTo: (place: Point) => void, measured: RefObject<Element | null>) {
  const grip = useRef<Point & { pointerId: number }>(undefined)
  const release = () => {
    grip.current = undefined
  }
  const settle = useEffectEvent(() => {
    release()
    moveTo(place)
  })

  useEffect(() => {
    const listening = new AbortController()
    const sizes = new ResizeObserver(() => settle())
    if (measured.current) sizes.observe(measured.current)
    for (const name of ['resize', 'blur']) window.addEventListener(name, () => settle(), { signal: listening.signal })
    return () => {
      sizes.disconnect()
      listening.abort()
    }
  }, [measured])

  return {
    onPointerDown({ button, isPrimary, target, currentTarget, pointerId, clientX, clientY }: PointerEvent) {
      if (button !== 0 || !isPrimary || (target instanceof Element && target.closest('button'))) return
      grip.current = { pointerId, x: clientX - place.x, y: clientY - place.y }
      currentTarget.setPointerCapture(pointerId)
    },
    onPointerMove({ pointerId, clientX, clientY }: PointerEvent) {
      if (grip.current?.pointerId === pointerId) moveTo({ x: clientX - grip.current.x, y: clientY - grip.current.y })
    },
    onLostPointerCapture: release,
  }
}
