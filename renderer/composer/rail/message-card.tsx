/*
 * Shows an excerpt of a transcript entry in a popover beside its rail marker. The card is rendered
 * first, then measured and placed before the browser paints. Pointer and focus events go to the
 * owner, which decides how long the card stays.
 */
import { useLayoutEffect, useRef } from 'react'
import type { TranscriptEntry } from '../../../common/questions/index.ts'
import { cardMaxWidth, excerptOf, placeCard } from './rail-rules.ts'

interface MessageCardProps {
  id: string
  label: string
  entry: TranscriptEntry
  /** The marker's left edge and vertical middle. */
  left: number
  middle: number
  onEnter: () => void
  onLeave: () => void
}

export function MessageCard({ id, label, entry, left, middle, onEnter, onLeave }: MessageCardProps) {
  const card = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const element = card.current
    if (!element) return
    // The order matters: the width limit changes how the text wraps and so the measured height,
    // and a popover that isn't shown yet has no size to measure.
    element.style.maxWidth = `${cardMaxWidth(left, innerWidth)}px`
    element.showPopover()
    const place = placeCard({ left, middle }, element.getBoundingClientRect(), {
      width: innerWidth,
      height: innerHeight,
    })
    Object.assign(element.style, { left: `${place.left}px`, top: `${place.top}px` })
  }, [left, middle])

  // A long answer scrolls, which the keyboard can do only with the focus on it.
  const handlers = { tabIndex: 0, onPointerEnter: onEnter, onPointerLeave: onLeave, onFocus: onEnter, onBlur: onLeave }
  return (
    <div
      ref={card}
      id={id}
      role="tooltip"
      popover="manual"
      className="vrd-message-card"
      data-kind={entry.kind}
      {...handlers}
    >
      <strong>{label}</strong>
      <p>{excerptOf(entry)}</p>
    </div>
  )
}
