/*
 * Lets the user set the list's width by pointer or keyboard, and remembers it in local storage.
 * The preferred width is kept apart from the one shown, which is clamped at each render to the
 * space available. A narrow window therefore squeezes the list without losing the preference, and
 * the list widens again with the window.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { storeLocally } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'

const storageKey = 'vrd:collaboration-list-width'
const usualPx = 330
const narrowestPx = 112
const widestPx = 520

function listWidthBounds(availablePx: number) {
  // At 880 px the list may take 270 to 520, at 600 px 112 to 240. At 300 px both bounds are 100,
  // so it can't be moved. The inner clamp keeps `max` from falling below `min`.
  const min = availablePx >= 630 ? 270 : Math.min(narrowestPx, availablePx / 3)
  return { min, max: clamp(availablePx - 360, min, widestPx) }
}

function storedWidth(): number {
  const width = Number(localStorage.getItem(storageKey))
  // A missing entry reads as 0 and a malformed one as NaN. Both fail the comparison and give the
  // usual width.
  return width >= narrowestPx && width <= widestPx ? width : usualPx
}

/** Stands between the list and the chat, and sets the list's width on the element that holds all three. */
export function ConversationPaneResizer() {
  const { translate } = useMessages('collaboration')
  const separator = useRef<HTMLDivElement>(null)
  // Set only during a drag, so it also tells whether one is under way.
  const grip = useRef<number>(undefined)
  const [preferred, setPreferred] = useState(storedWidth)
  const [availablePx, setAvailablePx] = useState(880)
  const { min, max } = listWidthBounds(availablePx)
  const within = (wanted: number) => clamp(wanted, min, max)
  const width = within(preferred)

  useLayoutEffect(() => {
    const parent = separator.current?.parentElement
    if (!parent) return
    // A hidden page has no width, and keeps the one that it had.
    const measure = () => parent.clientWidth > 0 && setAvailablePx(parent.clientWidth)
    const observer = new ResizeObserver(measure)
    observer.observe(parent)
    measure()
    return () => observer.disconnect()
  }, [])
  useLayoutEffect(() => {
    separator.current?.parentElement?.style.setProperty('--collaboration-list-width', `${width}px`)
  }, [width])

  function choose(wanted: number): void {
    setPreferred(wanted)
    storeLocally(storageKey, String(wanted))
  }

  function onKeyDown(event: KeyboardEvent): void {
    const step = event.shiftKey ? 40 : 10
    // Steps start from the width shown, not the preferred one, so a key press has an effect at
    // once even while the list is squeezed. Other keys keep their default action.
    const wanted = { ArrowLeft: width - step, ArrowRight: width + step, Home: min, End: max }[event.key]
    if (wanted === undefined) return
    event.preventDefault()
    choose(within(wanted))
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved.
    <div
      ref={separator}
      role="separator"
      className="vrd-splitter"
      tabIndex={0}
      title={translate('resizeConversationList')}
      aria-label={translate('resizeConversationList')}
      aria-orientation="vertical"
      aria-valuemin={Math.round(min)}
      aria-valuemax={Math.round(max)}
      aria-valuenow={Math.round(width)}
      onKeyDown={onKeyDown}
      onDoubleClick={() => choose(usualPx)}
      onPointerDown={({ button, clientX, currentTarget, pointerId }) => {
        // Other buttons are ignored, and so is a second pointer while one is dragging.
        if (button !== 0 || grip.current !== undefined) return
        // Keeps the distance between pointer and width, so the list doesn't jump: pressed at 340
        // with a width of 330 this is 10, and moving to 400 gives 390.
        grip.current = clientX - width
        currentTarget.setPointerCapture(pointerId)
      }}
      onPointerMove={({ clientX }) => {
        // Moves change the state alone. Storage is written once, when the drag ends.
        if (grip.current !== undefined) setPreferred(within(clientX - grip.current))
      }}
      onLostPointerCapture={() => {
        // Losing the capture ends a drag whether the pointer was released or cancelled, so the
        // grip can't be left set.
        grip.current = undefined
        choose(preferred)
      }}
    />
  )
}
