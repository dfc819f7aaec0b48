import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { CloseButton, isComposing } from '../../ui/index.ts'

const focusable = ':is(button, input, select, [tabindex="0"]):not(:disabled)'

interface ToolPanelProps {
  title: string
  /** It lies over the conversation, and not beside it. */
  isDrawer: boolean
  /** Stand in its bar. */
  actions: ReactNode
  onClose: () => void
  children: ReactNode
}

/** The side panel of a conversation. Another tool needs another `key`, to get the focus. */
export function ToolPanel({ title, isDrawer, actions, onClose, children }: ToolPanelProps) {
  const panel = useRef<HTMLElement>(null)
  const body = useRef<HTMLDivElement>(null)

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const isCovered = document.querySelector('dialog:modal, [role="menu"]:focus-within') !== null
    if (!panel.current || event.defaultPrevented || isComposing(event) || isCovered) return
    if (event.key === 'Tab' && isDrawer) keepFocusInside(panel.current, event)
    if (event.key !== 'Escape') return
    event.preventDefault()
    onClose()
  })
  useEffect(() => {
    const first = body.current?.querySelector<HTMLElement>(focusable) ?? panel.current?.querySelector('button')
    first?.focus({ preventScroll: true })
    // On the window, so that every other handler has had its turn.
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])

  return (
    <>
      {isDrawer && <div className="collaboration-shade" aria-hidden="true" onClick={onClose} />}
      <section
        ref={panel}
        className="collaboration-panel"
        aria-label={title}
        {...(isDrawer && { role: 'dialog', 'aria-modal': true })}
      >
        <header className="vrd-bar">
          <h2>{title}</h2>
          <span className="vrd-spacer" />
          {actions}
          <CloseButton label="关闭侧栏" onClick={onClose} />
        </header>
        <div ref={body} className="vrd-pane">
          {children}
        </div>
      </section>
    </>
  )
}

function keepFocusInside(panel: HTMLElement, event: KeyboardEvent): void {
  const stops = [...panel.querySelectorAll<HTMLElement>(focusable)].filter(stop => stop.checkVisibility())
  if (event.shiftKey) stops.reverse()
  if (panel.matches(':focus-within') && document.activeElement !== stops.at(-1)) return
  event.preventDefault()
  stops[0]?.focus()
}
