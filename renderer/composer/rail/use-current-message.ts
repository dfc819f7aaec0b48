/*
 * Finds which user message stands at the reading position of a scrolling viewport, and how much
 * room its scrollbar takes at one edge. Scrolling and size changes both ask for a measurement in
 * the next animation frame, whose results go into state and render the caller again.
 */
import { type RefObject, useEffect, useState } from 'react'
import { findCurrent } from './rail-rules.ts'

type ElementRef = RefObject<HTMLElement | null>

/** The message at the reading position. Turns are drawn and emptied during a scroll, so it measures anew each time. */
export function useCurrentMessage(
  viewportRef: ElementRef,
  contentRef: ElementRef,
  signature: string,
  visible: boolean,
) {
  const [currentId, setCurrentId] = useState<string>()
  const [scrollbarWidth, setScrollbarWidth] = useState(8)

  useEffect(() => {
    const viewport = viewportRef.current
    const content = contentRef.current
    if (!visible || !signature || !viewport || !content) return
    let frame = 0

    const update = () => {
      frame = 0
      // A viewport without height gives no usable positions, so the last id and width stay as they
      // are.
      if (viewport.clientHeight === 0) return
      // The conversation keeps as much room at its other edge.
      setScrollbarWidth((viewport.offsetWidth - viewport.clientWidth) / 2)
      setCurrentId(currentIdIn(viewport, content))
    }
    const schedule = () => {
      // A pending frame has a nonzero number, so a burst of scroll events leads to a single
      // measurement.
      frame ||= requestAnimationFrame(update)
    }
    const observer = new ResizeObserver(schedule)
    observer.observe(viewport)
    observer.observe(content)
    viewport.addEventListener('scroll', schedule, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      viewport.removeEventListener('scroll', schedule)
    }
  }, [viewportRef, contentRef, signature, visible])

  return { currentId, scrollbarWidth }
}

function currentIdIn(viewport: HTMLElement, content: HTMLElement): string | undefined {
  const anchors = content.querySelectorAll<HTMLElement>('[data-user-message-id]')
  // Where the content's start would be on screen. With the viewport's top at 100 and scrolled by
  // 300 this is -200, so an anchor seen at 150 lies 350 down the content.
  const origin = viewport.getBoundingClientRect().top - viewport.scrollTop
  const topOf = (index: number) => anchors.item(index).getBoundingClientRect().top - origin
  return anchors[findCurrent(anchors.length, topOf, viewport)]?.dataset.userMessageId
}
