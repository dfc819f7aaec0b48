import { type RefObject, useEffect, useState } from 'react'
import { findCurrent } from './rail-rules.ts'

type ElementRef = RefObject<HTMLElement | null>

/** The message at the reading position. A scroll only searches positions that were measured before. */
export function useCurrentMessage(
  viewportRef: ElementRef,
  contentRef: ElementRef,
  signature: string,
  visible: boolean,
) {
  const [currentId, setCurrentId] = useState<string>()
  const [scrollbarWidth, setScrollbarWidth] = useState(16)

  useEffect(() => {
    const [viewport, content] = [viewportRef.current, contentRef.current]
    if (!visible || !signature || !viewport || !content) return
    let anchors: { ids: (string | undefined)[]; tops: number[] } | undefined
    let frame = 0

    const update = () => {
      frame = 0
      if (viewport.clientHeight === 0) return
      if (!anchors) setScrollbarWidth(viewport.offsetWidth - viewport.clientWidth)
      anchors ??= measureAnchors(viewport, content)
      setCurrentId(anchors.ids[findCurrent(anchors.tops, viewport)])
    }
    const schedule = () => {
      frame ||= requestAnimationFrame(update)
    }
    const observer = new ResizeObserver(() => {
      anchors = undefined
      schedule()
    })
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

function measureAnchors(viewport: HTMLElement, content: HTMLElement) {
  const elements = [...content.querySelectorAll<HTMLElement>('[data-user-message-id]')]
  const origin = viewport.getBoundingClientRect().top - viewport.scrollTop
  return {
    ids: elements.map(({ dataset }) => dataset.userMessageId),
    tops: elements.map(element => element.getBoundingClientRect().top - origin),
  }
}
