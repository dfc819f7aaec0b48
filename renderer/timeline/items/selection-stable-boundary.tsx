import { type ReactNode, useEffect, useLayoutEffect, useReducer, useRef } from 'react'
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

  const holds = held.current.releaseKey === releaseKey && (isDragging.current || isSelectingText(element.current))
  const shown = holds ? held.current.children : children
  useLayoutEffect(() => {
    held.current = { children: shown, releaseKey, isStale: shown !== children }
  })

  useEffect(() => {
    const check = () => held.current.isStale && !isDragging.current && !isSelectingText(element.current) && redraw()
    const press = (event: PointerEvent) => {
      if (beginsSelection(event, element.current)) isDragging.current = true
    }
    const release = () => {
      isDragging.current = false
      check()
    }
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('pointerdown', press, { capture: true, signal })
    document.addEventListener('pointerup', release, { capture: true, signal })
    document.addEventListener('pointercancel', release, { capture: true, signal })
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

function beginsSelection({ button, target }: PointerEvent, element: HTMLElement | null): boolean {
  if (button !== 0 || !(target instanceof Element) || !element?.contains(target)) return false
  return !target.closest('button, input, textarea, select')
}

function isSelectingText(element: HTMLElement | null): boolean {
  const selection = element && document.getSelection()
  if (!element || !selection) return false
  // The page's selection can outlast the user's move into a field.
  const focused = document.activeElement
  if (focused?.matches('input, textarea, select, :read-write') && !element.contains(focused)) return false
  const ranges = Array.from({ length: selection.rangeCount }, (_, index) => selection.getRangeAt(index))
  return ranges.some(range => !range.collapsed && range.intersectsNode(element))
}
