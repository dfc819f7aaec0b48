/*
 * Wraps the maps in a focusable box that turns keys into copying, selecting all or moving the
 * selection, and passes mouse events on to the shared handler. The selection comes from context
 * and changes go out through `setSelection`. Releases are counted here too, so that a third quick
 * one selects the whole sequence.
 */
import { type KeyboardEvent, type MouseEvent, type ReactNode, use, useRef } from 'react'
import { SelectionContext, SelectionOperationsContext } from '../contexts.ts'
import { isArrowKey, moveSelection } from './arrow-keys.ts'
import { type MapSelection, selectedText } from './map-selection.ts'

/** `null` switches the key off. */
export type KeyTest = ((event: KeyboardEvent) => boolean) | null

interface EventRouterProps {
  seq: string
  bpsPerBlock: number
  copyEvent: KeyTest
  selectAllEvent: KeyTest
  setSelection: (selection: MapSelection) => void
  children: ReactNode
}

/** The longest pause between the clicks of a triple click. */
const clickMemoryMs = 250

/** The box around the maps. It adds the keyboard and the triple click. */
export function EventRouter({ seq, bpsPerBlock, copyEvent, selectAllEvent, setSelection, children }: EventRouterProps) {
  const selection = use(SelectionContext)
  const { handleMouseEvent } = use(SelectionOperationsContext)
  // Kept in a ref because counting clicks needs no redraw.
  const clicks = useRef<{ target?: EventTarget; count: number; timeStamp: number }>({ count: 0, timeStamp: 0 })

  const selectAll = () => setSelection({ ...selection, start: 0, end: seq.length, clockwise: true, length: seq.length })

  function onKeyDown(event: KeyboardEvent) {
    const { key, shiftKey } = event
    // The key tests come before the arrows, so a caller's shortcut on an arrow key wins.
    if (copyEvent?.(event)) navigator.clipboard.writeText(selectedText(selection, seq)).catch(console.error)
    else if (selectAllEvent?.(event)) selectAll()
    else if (isArrowKey(key)) {
      const moved = moveSelection(selection, { key, shiftKey }, { seqLength: seq.length, bpsPerBlock })
      if (moved) setSelection(moved)
    } else return
    // Reached for handled keys, even when the selection stays, so that arrows don't also scroll.
    // Other keys return above and keep their default action.
    event.preventDefault()
  }

  function onMouseDown(event: MouseEvent) {
    if (event.button === 0 && !event.ctrlKey) handleMouseEvent(event)
  }

  function onMouseUp(event: MouseEvent) {
    if (event.button === 0) handleMouseEvent(event)
    const { target, timeStamp } = event
    // Each release is measured against the one before: releases at 0, 200 and 400 ms make three,
    // though 400 ms passed in all. Another target starts again at 1.
    const again = target === clicks.current.target && timeStamp - clicks.current.timeStamp < clickMemoryMs
    clicks.current = { target, timeStamp, count: again ? clicks.current.count + 1 : 1 }
    // Runs after the handler has seen the release, so selecting all has the last word.
    if (clicks.current.count >= 3) selectAll()
  }

  return (
    <div
      className="la-vz-viewer-event-router"
      role="application"
      aria-label="序列图谱"
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onMouseDown={onMouseDown}
      onMouseMove={handleMouseEvent}
      onMouseUp={onMouseUp}
    >
      {children}
    </div>
  )
}
