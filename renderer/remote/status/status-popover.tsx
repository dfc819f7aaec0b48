/*
 * Shows its children in a manually controlled popover above an element found by selector. On mount
 * the panel is opened, placed and given focus, and it is placed again whenever the window, the
 * anchor or the panel changes size. Closing is left to the owner: `onClose` is called, and the
 * panel goes when the owner stops rendering it.
 */
import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { CloseButton } from '../../ui/index.ts'

interface RunningStatusPopoverProps {
  /** Of the element above which it stands. */
  anchorSelector: string
  onClose: () => void
  children: ReactNode
}

const edgePx = 12
const gapPx = 8

export function RunningStatusPopover({ anchorSelector, onClose, children }: RunningStatusPopoverProps) {
  const panel = useRef<HTMLElement>(null)
  const findAnchor = () => document.querySelector<HTMLElement>(anchorSelector)

  function closeToAnchor() {
    onClose()
    findAnchor()?.focus()
  }

  // As an effect event it needs no place among the dependencies, so the layout effect can run on
  // mount alone.
  const follow = useEffectEvent((element: HTMLElement) => {
    const anchor = findAnchor()
    const place = () => anchor && placeAbove(element, anchor)
    const sizes = new ResizeObserver(place)
    const listeners = new AbortController()
    const { signal } = listeners
    element.showPopover()
    // The panel is observed too, because its width limits how far right it may stand. A missing
    // anchor is skipped, and `place` then does nothing.
    for (const observed of [element, anchor]) if (observed) sizes.observe(observed)
    window.addEventListener('resize', place, { signal })
    window.addEventListener('keydown', event => event.key === 'Escape' && closeToAnchor(), { signal })
    // Unlike Escape and the close button, a press outside doesn't send focus back to the anchor,
    // so what was pressed can take it.
    window.addEventListener('pointerdown', event => !event.composedPath().includes(element) && onClose(), { signal })
    // Must follow showPopover: a hidden popover has no layout, and its offsetWidth would be 0.
    place()
    element.querySelector('button')?.focus()
    return () => {
      sizes.disconnect()
      listeners.abort()
    }
  })
  useLayoutEffect(() => (panel.current ? follow(panel.current) : undefined), [])

  return (
    <section
      ref={panel}
      popover="manual"
      role="dialog"
      aria-label="运行状态"
      className="vrd-floating-menu vrd-running-status"
    >
      <header>
        <h2>运行状态</h2>
        <CloseButton label="关闭运行状态" onClick={closeToAnchor} />
      </header>
      {children}
    </section>
  )
}

/**
 * In a window of 1000 by 800, a panel 300 wide over an anchor at left 900, top 700 gets left 688,
 * bottom 108 and a maxHeight of 560, cut down from 680.
 */
function placeAbove(panel: HTMLElement, anchor: HTMLElement): void {
  const { left, top } = anchor.getBoundingClientRect()
  Object.assign(panel.style, {
    left: `${clamp(left, edgePx, window.innerWidth - panel.offsetWidth - edgePx)}px`,
    bottom: `${window.innerHeight - top + gapPx}px`,
    maxHeight: `${clamp(top - gapPx - edgePx, 120, 560)}px`,
  })
}
