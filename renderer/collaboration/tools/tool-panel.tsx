import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { CloseButton, isComposing, keepTabInside, tabStopsIn } from '../../ui/index.ts'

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
    if (isDrawer) keepTabInside(panel.current, event)
    if (event.key !== 'Escape') return
    event.preventDefault()
    onClose()
  })
  useEffect(() => {
    const [first] = [body, panel].flatMap(({ current }) => (current ? tabStopsIn(current) : []))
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
