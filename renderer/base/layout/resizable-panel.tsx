/*
 * Draws a separator that the pointer or the keyboard moves, and turns each movement into a width
 * for the element before it. The owner holds that width: the code proposes a rounded value within
 * the limits through `onChange` and gets it back as `value`. Observed sizes kept in state serve
 * the aria values and stand in for a missing `value`, while the limits are measured afresh for
 * each proposal. Pointer and keys share one gesture, whose start and end the owner can hear.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { classNames } from '../../ui/index.ts'

interface Limits {
  min: number
  max: number
  /** The room that stays for what follows the handle. */
  minContent?: number
}

interface ResizablePanelProps extends Limits, GestureListeners {
  /** Without one, the panel has its natural width. */
  value: number | undefined
  onChange: (width: number) => void
  label: string
  /** Brings `value` back within the bounds when the window changes its size. */
  autoFit?: boolean
}

interface GestureListeners {
  onResizeStart?: () => void
  onResizeEnd?: () => void
}

/** The handle that sets the width of the element just before it. */
export function ResizablePanel(props: ResizablePanelProps) {
  const { value, onChange, label, min, autoFit = true } = props
  const handle = useRef<HTMLDivElement>(null)
  const [drag, setDrag] = useState<{ x: number; width: number }>()
  const [measured, setMeasured] = useState<{ width?: number; room?: number }>({})
  const gesture = useGesture(props)
  // `min` serves only until the first measurement of a panel that has no `value`.
  const shown = value ?? measured.width ?? min
  const panel = () => handle.current?.previousElementSibling
  const within = (width: number) => clampWidth(width, panel(), props)

  useLayoutEffect(() => {
    const element = handle.current?.previousElementSibling
    if (!element?.parentElement) return
    const observer = new ResizeObserver(() =>
      setMeasured({ width: element.getBoundingClientRect().width, room: roomAround(element) }),
    )
    observer.observe(element)
    // The room can change while the panel keeps its width, so the parent is watched too.
    observer.observe(element.parentElement)
    return () => observer.disconnect()
  }, [])

  const fit = useEffectEvent(() => {
    // Calls the owner only for a real change, so a fitted width settles. A fraction counts as one:
    // 240.4 within the limits is reported as 240.
    if (value !== undefined && within(value) !== value) onChange(within(value))
  })
  useEffect(() => {
    if (!autoFit) return
    const onResize = () => fit()
    // Fits once on mounting as well, since `value` may be out of bounds before any resize.
    onResize()
    window.addEventListener('resize', onResize)
    return () => window.removeEventListener('resize', onResize)
  }, [autoFit])

  useEffect(() => {
    if (!drag) return
    document.body.classList.add('vrd-panel-resizing')
    return () => document.body.classList.remove('vrd-panel-resizing')
  }, [drag])

  function startDrag(event: PointerEvent) {
    if (event.button !== 0) return
    event.preventDefault()
    // Capture keeps the moves coming while the pointer is off the narrow handle, and losing it is
    // what ends the drag.
    event.currentTarget.setPointerCapture(event.pointerId)
    gesture.start()
    // Each move is reckoned from this start and not from the last step. With a start at 500 and a
    // width of 300, a pointer at 540 asks for 340, and going past a limit leaves no offset on the
    // way back.
    setDrag({ x: event.clientX, width: panel()?.getBoundingClientRect().width || shown })
  }

  function endDrag() {
    setDrag(undefined)
    gesture.end()
  }

  function resizeByKey(event: KeyboardEvent) {
    const width = widthAfterKey(event, shown)
    if (width === undefined) return
    event.preventDefault()
    // A held key repeats this call, but only the first one reaches the owner; releasing the key or
    // leaving the handle ends the gesture.
    gesture.start()
    onChange(within(width))
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a separator that can be moved is a control, which `hr` isn't.
    <div
      ref={handle}
      role="separator"
      tabIndex={0}
      className={classNames('vrd-splitter', 'vrd-panel-resizer', drag && 'is-active')}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={Math.round(shown)}
      aria-valuemin={min}
      aria-valuemax={Math.round(Math.max(min, widestIn(measured.room ?? innerWidth, props)))}
      onPointerDown={startDrag}
      onPointerMove={event => drag && onChange(within(drag.width + event.clientX - drag.x))}
      // Follows a release and a cancelled pointer too.
      onLostPointerCapture={endDrag}
      onKeyDown={resizeByKey}
      onKeyUp={() => !drag && gesture.end()}
      onBlur={() => !drag && gesture.end()}
    />
  )
}

/** Tells each start and each end once, and the end also when the handle goes in the middle. */
function useGesture({ onResizeStart, onResizeEnd }: GestureListeners) {
  // A ref, because a start and an end can follow each other before the next render and must see
  // the current value.
  const running = useRef(false)

  function start() {
    if (running.current) return
    running.current = true
    onResizeStart?.()
  }

  function end() {
    if (!running.current) return
    running.current = false
    onResizeEnd?.()
  }

  const endWithHandle = useEffectEvent(end)
  // With no dependencies the cleanup runs when the handle is removed, and the effect event lets it
  // reach the latest `onResizeEnd`.
  useEffect(() => () => endWithHandle(), [])
  return { start, end }
}

/**
 * From 300, the right arrow gives 316, or 348 with Shift. Home and End return values beyond the
 * limits and rely on the caller to clamp them; other keys give undefined and keep their default
 * action.
 */
function widthAfterKey({ key, shiftKey }: KeyboardEvent, width: number): number | undefined {
  const step = shiftKey ? 48 : 16
  return { ArrowLeft: width - step, ArrowRight: width + step, Home: 0, End: Number.POSITIVE_INFINITY }[key]
}

function clampWidth(width: number, panel: Element | null | undefined, limits: Limits): number {
  // A `min-width` in the panel's styles goes before `limits.min`. `auto` parses to NaN and `0px`
  // to 0, and both fall back to the limit.
  const narrowest = (panel && Number.parseFloat(getComputedStyle(panel).minWidth)) || limits.min
  return Math.round(clamp(width, narrowest, widestIn(roomAround(panel), limits)))
}

function widestIn(room: number, { max, minContent = 320 }: Limits): number {
  // With a `max` of 600 and the default `minContent`, a room of 800 allows 480. In a narrow room
  // the result can drop below `min`, which is why `aria-valuemax` takes the larger of the two.
  return Math.min(max, room - minContent)
}

function roomAround(panel: Element | null | undefined): number {
  // A parent without a layout has a width of 0, which falls back to the window's just as a missing
  // parent does.
  return panel?.parentElement?.clientWidth || innerWidth
}
