/*
 * Draws a button and a native popover, and keeps the popover beside the button while it is open. A
 * click or the hover handlers call `show` or `hide`; the browser's toggle event then sets `open`,
 * which starts the listeners for resizing and scrolling. Those lead back to `place`, which
 * measures the trigger and writes the panel's position into its style.
 */
import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  type ToggleEvent,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from 'react'
import { classNames } from '../class-names.ts'
import { Button } from '../controls/button.tsx'
import { type FloatingPlacement, isAbove, panelMaxHeight, panelPosition } from './floating-placement.ts'
import { moveInMenu } from './menu-arrows.ts'
import { useHover } from './use-hover.ts'

const searchPanel = '.vrd-session-search-popover'
/**
 * Both are looked for on the panel itself, so they have to come in through `className`.
 */
const panelsBelowTrigger = `.vrd-project-picker, ${searchPanel}`

interface FloatingMenuProps {
  /** The accessible name of both trigger and panel. */
  label: string
  trigger: ReactNode
  children: ReactNode
  className?: string
  triggerClass?: string
  activation?: 'click' | 'hover'
  placement?: FloatingPlacement
  dismissOnScroll?: boolean
  onOpenChange?: (open: boolean) => void
}

/** A button with a popover beside it: a menu that a click opens, or a card that hovering and keyboard focus open. */
export function FloatingMenu(props: FloatingMenuProps) {
  const { label, activation = 'click', placement = 'auto', dismissOnScroll = true } = props
  const panelId = useId()
  const trigger = useRef<HTMLButtonElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)
  const opensOnHover = activation === 'hover'

  const place = () => {
    if (trigger.current && panel.current) placePanel(panel.current, trigger.current, placement)
  }
  const hide = () => panel.current?.hidePopover()
  const hasKeyboardFocus = () => trigger.current?.matches(':focus-visible') ?? false
  const hover = useHover({ show, hide, hasKeyboardFocus })

  function show() {
    // Shown before it is placed, because a closed popover has no box to measure.
    panel.current?.showPopover()
    place()
  }

  function onTriggerClick(event: MouseEvent) {
    // A menu inside another menu's panel would otherwise close the outer one, whose `onClick`
    // hides it on a click on any button.
    event.stopPropagation()
    // Toggled here and not by the browser, so that the panel is placed before it is painted.
    event.preventDefault()
    if (panel.current?.matches(':popover-open')) hide()
    else show()
  }

  function onKeyDown(event: KeyboardEvent) {
    // Heard on the trigger as well as the panel. The children are rendered even while the popover
    // is closed, so the menu is found before it opens.
    if (panel.current?.querySelector('[role="menu"]')) moveInMenu(event, panel.current)
  }

  // The state follows this event and not the clicks, so a close by Escape or by a click elsewhere
  // also reaches `open` and `onOpenChange`.
  function onToggle(event: ToggleEvent<HTMLDivElement>) {
    // A toggle from an element among the children says nothing about this panel.
    if (event.target !== event.currentTarget) return
    const opened = event.newState === 'open'
    setOpen(opened)
    props.onOpenChange?.(opened)
    if (opened && event.currentTarget.matches(searchPanel)) event.currentTarget.querySelector('input')?.focus()
  }

  useFollowing(open, [trigger, panel], place, event => {
    // What scrolls beside the trigger doesn't move it: an answer that grows would close each menu of the composer.
    if (event.target instanceof Node && !event.target.contains(trigger.current)) return
    // A panel above its trigger follows the scroll while it is hovered or the trigger has keyboard
    // focus; otherwise it closes, unless `dismissOnScroll` is off.
    const isInUse = isAbove(placement) && (hover.isHovering() || hasKeyboardFocus())
    if (!dismissOnScroll || isInUse) place()
    else hide()
  })

  // A click on a popover's `popoverTarget` is no "click elsewhere", which would close it just before it is toggled.
  const activators = opensOnHover
    ? { ...hover.triggerHandlers, 'aria-describedby': panelId }
    : { onClick: onTriggerClick, onKeyDown, popoverTarget: panelId, 'aria-haspopup': true }
  // The browser closes an `auto` popover on Escape or a click elsewhere. A `manual` one gets
  // neither, so the hover card depends on `hide` being called.
  const panelAttributes: ComponentProps<'div'> = {
    id: panelId,
    className: classNames('vrd-floating-menu', props.className),
    'aria-label': label,
    onToggle,
    onClick: event => hitsButton(event) && hide(),
    ...(opensOnHover
      ? { popover: 'manual', role: 'tooltip', ...hover.panelHandlers }
      : { popover: 'auto', role: 'group', onKeyDown }),
  }

  return (
    <>
      <Button
        ref={trigger}
        variant="ghost"
        className={props.triggerClass}
        aria-label={label}
        aria-controls={panelId}
        aria-expanded={open}
        {...activators}
      >
        {props.trigger}
      </Button>
      <div ref={panel} {...panelAttributes}>
        {props.children}
      </div>
    </>
  )
}

/**
 * `closest` also catches a click on an icon or text inside a button.
 */
function hitsButton({ target }: MouseEvent): boolean {
  return target instanceof Element && target.closest('button') !== null
}

function placePanel(panel: HTMLElement, trigger: HTMLElement, wanted: FloatingPlacement) {
  const placement = wanted === 'auto' && panel.matches(panelsBelowTrigger) ? 'below-start' : wanted
  const box = trigger.getBoundingClientRect()
  const room = { width: window.innerWidth, height: window.innerHeight }
  // The limit is set before the panel is measured below, and that measurement already includes it.
  // With the old height, a panel above its trigger would end too far from it or overlap it.
  panel.style.maxHeight = `${panelMaxHeight(placement, box, room)}px`
  const { left, top } = panelPosition(placement, box, panel.getBoundingClientRect(), room)
  Object.assign(panel.style, { left: `${left}px`, top: `${top}px` })
}

/** While the panel is open: hears whatever may move it. */
function useFollowing(
  open: boolean,
  [trigger, panel]: [RefObject<Element | null>, RefObject<Element | null>],
  onResize: () => void,
  onScroll: (event: Event) => void,
) {
  // The effect events see the latest placement and handlers, so the listeners needn't be attached
  // anew at each render.
  const resized = useEffectEvent(onResize)
  const scrolled = useEffectEvent(onScroll)
  useEffect(() => {
    if (!open) return
    // An observer also reports once when it starts, so the panel is placed again right after it
    // opens.
    const sizes = new ResizeObserver(() => resized())
    for (const element of [trigger.current, panel.current]) {
      if (element) sizes.observe(element)
    }
    const listeners = new AbortController()
    window.addEventListener('resize', () => resized(), { signal: listeners.signal })
    // Scroll events of an element don't bubble; only capturing lets the document hear them.
    document.addEventListener('scroll', event => scrolled(event), { capture: true, signal: listeners.signal })
    return () => {
      sizes.disconnect()
      listeners.abort()
    }
  }, [open, trigger, panel])
}
