/*
 * Draws a menu at a point in the window, keeps it inside the edges and tells the owner when the
 * user leaves it. Opening announces itself first and listens for the same announcement only
 * afterwards, so a menu already open closes and the new one doesn't close itself. Nothing here
 * hides the menu: the owner has to stop drawing it when `onClose` is called.
 */
import { type KeyboardEvent, type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { Icon, type IconSource, moveInMenu } from '../../ui/index.ts'
import { onWindowEvent, raiseWindowEvent } from '../window-events.ts'

const marginPx = 8

export interface Point {
  x: number
  y: number
}

interface PointMenuProps {
  label: string
  at: Point
  /** Gets the focus back on Escape. */
  anchor: HTMLElement | null
  onClose: () => void
  children: ReactNode
}

/** A context menu. It is open while it is drawn, and a click on an item closes it. */
export function PointMenu({ label, at: { x, y }, anchor, onClose, children }: PointMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  // Gives the layout effect the latest `onClose` without depending on it, so a new callback
  // doesn't set the menu up again.
  const close = useEffectEvent(onClose)

  useLayoutEffect(() => {
    const element = menu.current
    if (!element) return
    raiseWindowEvent('vrd:image-menu-open')
    // Has to come before the placing, since a popover that isn't shown has no size to measure. A
    // manual one also gets no closing on outside clicks from the browser, which is why the
    // listeners below exist.
    element.showPopover()
    placeContextMenu(element, { x, y })
    return closeWhenLeft(element, () => close())
  }, [x, y])

  function menuKeyNavigation(event: KeyboardEvent) {
    event.stopPropagation()
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveInMenu(event, event.currentTarget)
    // Tab closes the menu too but keeps its default action, so the browser moves the focus on from
    // the anchor.
    if (event.key === 'Escape') event.preventDefault()
    anchor?.focus({ preventScroll: true })
    onClose()
  }

  return (
    <div
      ref={menu}
      role="menu"
      popover="manual"
      className="vrd-floating-menu"
      aria-label={label}
      onKeyDown={menuKeyNavigation}
      onContextMenu={event => event.preventDefault()}
      onClickCapture={() => anchor?.focus({ preventScroll: true })}
      onClick={event => event.target instanceof Element && event.target.closest('button') && onClose()}
    >
      {children}
    </div>
  )
}

interface PointMenuItemProps {
  icon?: IconSource
  disabled?: boolean
  /** Can still be clicked, to hear why not. */
  'aria-disabled'?: boolean
  title?: string
  onClick: () => void
  children: ReactNode
}

export function PointMenuItem({ icon, children, onClick, ...attributes }: PointMenuItemProps) {
  return (
    <button type="button" role="menuitem" className="vrd-menu-item" onClick={() => onClick()} {...attributes}>
      {icon && <Icon name={icon} />}
      {children}
    </button>
  )
}

/** The pointer's place; for the menu key, which has none, a little inside the element. */
export function menuPointOf(
  event: { clientX: number; clientY: number; button: number },
  element: Element,
  insetPx = 16,
): Point {
  // Only the secondary button brings a usable position. Otherwise an element at left 100, top 50
  // gives the point 116, 66.
  if (event.button === 2) return { x: event.clientX, y: event.clientY }
  const { left, top } = element.getBoundingClientRect()
  return { x: left + insetPx, y: top + insetPx }
}

function placeContextMenu(menu: HTMLElement, { x, y }: Point): void {
  // In a window 800 px wide, a menu of 200 px leaves a room of 600: a wanted 700 becomes 592, and
  // a wanted 3 becomes 8.
  const within = (wanted: number, room: number) => `${clamp(wanted, marginPx, room - marginPx)}px`
  menu.style.left = within(x, innerWidth - menu.offsetWidth)
  menu.style.top = within(y, innerHeight - menu.offsetHeight)
  // Focus already inside stays where it is, for instance when the menu only moves to another
  // point. `preventScroll` matters because a scroll outside the menu closes it.
  if (!menu.matches(':focus-within')) menu.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true })
}

function closeWhenLeft(menu: HTMLElement, close: () => void): () => void {
  const listening = new AbortController()
  const { signal } = listening
  const closeIfOutside = ({ target }: Event) => {
    if (!(target instanceof Node && menu.contains(target))) close()
  }
  // Scroll events of inner elements don't bubble, so only the capture phase brings them to the
  // document. Those from within the menu itself are let through by the check above.
  for (const name of ['pointerdown', 'scroll'])
    document.addEventListener(name, closeIfOutside, { capture: true, signal })
  for (const name of ['blur', 'resize']) window.addEventListener(name, close, { signal })
  // `onWindowEvent` returns the function that stops listening, so the one abort ends this
  // subscription along with the others.
  signal.addEventListener('abort', onWindowEvent('vrd:image-menu-open', close))
  return () => listening.abort()
}
