/*
 * Freezes what is rendered while the user selects text within the wrapper. Each render chooses
 * between the new children and those last shown, a layout effect records the choice, and listeners
 * ask for another render once the selection is over. Refs carry the state between them, since
 * changing a ref causes no render.
 */
import { type ReactNode, useEffect, useLayoutEffect, useReducer, useRef } from 'react'
import { beginsSelection, isSelectingText } from '../scroll/text-selection.ts'
import './selection-stable-boundary.css'

interface SelectionStableBoundaryProps {
  /** A change is shown even during a selection: it is the user's own doing. */
  releaseKey?: unknown
  children: ReactNode
}

/** Holds its children steady while text in them is being selected, and shows the newest afterwards. */
export function SelectionStableBoundary({ releaseKey, children }: SelectionStableBoundaryProps) {
  const element = useRef<HTMLDivElement>(null)
  const held = useRef({ children, releaseKey, isStale: false })
  const isDragging = useRef(false)
  const [, redraw] = useReducer((count: number) => count + 1, 0)

  // Another `releaseKey` lifts the hold for this render, even in the middle of a drag.
  const holds = held.current.releaseKey === releaseKey && (isDragging.current || isSelectingText(element.current))
  const shown = holds ? held.current.children : children
  // Runs after each commit, so `held` matches the screen. If B arrives while A is being selected,
  // A stays in `held` and `isStale` becomes true.
  useLayoutEffect(() => {
    held.current = { children: shown, releaseKey, isStale: shown !== children }
  })

  useEffect(() => {
    const check = () => {
      if (held.current.isStale && !isDragging.current && !isSelectingText(element.current)) redraw()
    }
    const press = (event: PointerEvent) => {
      if (beginsSelection(event, element.current)) isDragging.current = true
    }
    // The flag has to fall before the check, which would otherwise refuse to redraw.
    const release = () => {
      isDragging.current = false
      check()
    }
    // One signal removes all the listeners on unmount.
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('pointerdown', press, { capture: true, signal })
    document.addEventListener('pointerup', release, { capture: true, signal })
    document.addEventListener('pointercancel', release, { capture: true, signal })
    // A window that loses focus in mid-drag may never see the pointer go up, and the flag would
    // stay set.
    window.addEventListener('blur', release, { signal })
    document.addEventListener('selectionchange', check, { signal })
    document.addEventListener('focusin', check, { signal })
    return () => listening.abort()
  }, [])

  return (
    <div ref={element} className="vrd-selection-stable">
      {shown}
    </div>
  )
}
