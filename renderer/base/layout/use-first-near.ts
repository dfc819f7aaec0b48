import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'

/** Calls `onNear` once, when the element that gets the returned ref comes within `marginPx` of what can be seen. */
export function useFirstNear<Watched extends HTMLElement>(
  marginPx: number,
  onNear: () => void,
): RefObject<Watched | null> {
  const ref = useRef<Watched>(null)
  const cameNear = useEffectEvent(onNear)
  useEffect(() => {
    const margin = `${marginPx}px`
    const observer = new IntersectionObserver(
      entries => {
        if (!entries.some(entry => entry.isIntersecting)) return
        observer.disconnect()
        cameNear()
      },
      // The root's margin alone doesn't reach into a scroller.
      { rootMargin: margin, scrollMargin: margin },
    )
    if (ref.current) observer.observe(ref.current)
    return () => observer.disconnect()
  }, [marginPx])
  return ref
}
