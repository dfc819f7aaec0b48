import { use, useLayoutEffect } from 'react'
import { SelectionOperationsContext } from '../contexts.ts'
import type { ElementRange } from './element-range.ts'

/** For as long as the view is drawn, a press on an element whose id is `range.ref` selects the range. */
export function useRegistration(range: ElementRange): void {
  const { inputRef, onUnmount } = use(SelectionOperationsContext)
  useLayoutEffect(() => {
    inputRef(range)
    return () => onUnmount(range)
  })
}

/** Registers a drawing's own surface, and returns the props through which its mouse events make selections. */
export function useSequenceSurface(range: Omit<ElementRange, 'type'>) {
  const { handleMouseEvent } = use(SelectionOperationsContext)
  useRegistration({ ...range, type: 'SEQ' })
  return { id: range.ref, onMouseDown: handleMouseEvent, onMouseMove: handleMouseEvent, onMouseUp: handleMouseEvent }
}
