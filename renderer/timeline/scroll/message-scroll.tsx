import { type ReactNode, type UIEvent, useRef } from 'react'
import { NearTurnsContext } from './near-turns.ts'
import type { TimelineScroll } from './timeline-scroll.ts'
import './message-scroll.css'

interface MessageScrollProps {
  scroll: TimelineScroll
  /** The user is heading for what lies before the first loaded turn. */
  onNearTop?: () => void
  /** Makes it a log of that name. */
  label?: string
  children: ReactNode
}

const nearTopPx = 80

export function MessageScroll({ scroll, onNearTop, label, children }: MessageScrollProps) {
  const lastTop = useRef(0)

  function onScroll({ currentTarget: { scrollTop } }: UIEvent) {
    if (scroll.userIntent.current && scrollTop < lastTop.current && scrollTop <= nearTopPx) onNearTop?.()
    lastTop.current = scrollTop
  }

  return (
    <div
      ref={scroll.viewport}
      className="vrd-message-scroll"
      {...(label && { role: 'log', 'aria-label': label })}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: It has to take the focus for the keys to scroll it.
      tabIndex={0}
      onScroll={onScroll}
      // At the very top, or in a short conversation, the wheel scrolls nothing.
      onWheel={({ deltaY, currentTarget }) => {
        if (deltaY < 0 && currentTarget.scrollTop <= nearTopPx) onNearTop?.()
      }}
    >
      <div ref={scroll.content} className="vrd-timeline">
        <NearTurnsContext value={scroll.nearTurns}>{children}</NearTurnsContext>
      </div>
    </div>
  )
}
