import { type RefObject, useEffect, useState } from 'react'
import { keepUnchanged } from '../store/index.ts'
import { watchScroller } from './watch-scroller.ts'

export interface ScrollView {
  left: number
  top: number
  width: number
  height: number
}

/** What a scroller shows, with its position rounded down to whole steps. While it is hidden, the last view stands. */
export function useScrollView(scroller: RefObject<HTMLElement | null>, stepPx: number): ScrollView {
  const [view, setView] = useState({ left: 0, top: 0, width: 0, height: 0 })

  useEffect(() => {
    const element = scroller.current
    if (!element) return
    const inSteps = (pixels: number) => pixels - (pixels % stepPx)
    return watchScroller(element, () => {
      const { scrollLeft, scrollTop, clientWidth: width, clientHeight: height } = element
      if (height === 0) return
      setView(before => keepUnchanged(before, { left: inSteps(scrollLeft), top: inSteps(scrollTop), width, height }))
    })
  }, [scroller, stepPx])

  return view
}
