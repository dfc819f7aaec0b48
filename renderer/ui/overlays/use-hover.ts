import { type KeyboardEvent, useEffect, useRef } from 'react'

/** Time for the pointer to cross the gap between trigger and card. */
const hideDelayMs = 120

interface HoverCard {
  show(): void
  hide(): void
  hasKeyboardFocus(): boolean
}

/** Keeps a card open while the pointer is on it or on its trigger, or the trigger has the keyboard's focus. */
export function useHover({ show, hide, hasKeyboardFocus }: HoverCard) {
  const hovering = useRef(false)
  const hideTimer = useRef<number>(undefined)
  useEffect(() => () => clearTimeout(hideTimer.current), [])

  function enter() {
    hovering.current = true
    clearTimeout(hideTimer.current)
    show()
  }

  function leave() {
    hovering.current = false
    clearTimeout(hideTimer.current)
    hideTimer.current = window.setTimeout(() => !hasKeyboardFocus() && hide(), hideDelayMs)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (!['Escape', 'Enter', ' '].includes(event.key)) return
    clearTimeout(hideTimer.current)
    if (event.key === 'Escape') return hide()
    event.preventDefault()
    show()
  }

  const panelHandlers = { onPointerEnter: enter, onPointerLeave: leave }
  return {
    isHovering: () => hovering.current,
    panelHandlers,
    triggerHandlers: { ...panelHandlers, onFocus: () => hasKeyboardFocus() && enter(), onBlur: leave, onKeyDown },
  }
}
