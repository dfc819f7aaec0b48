/*
 * Draws a conversation's title row and the tabs that can stand in it. Where a title bar is found,
 * the row is rendered there through a portal, and an empty marker left in the normal place tells
 * which container to follow sideways. Elsewhere the row stays in its container and needs no
 * measuring.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import './chrome.css'

interface ConversationHeaderProps {
  title: string
  leading?: ReactNode
  children?: ReactNode
  active?: boolean
}

/** Keeps clear of the window's buttons and of the rail's toggle. */
const leastLeftPx = 144
const insetPx = 16

/** The title row of a conversation. On macOS it stands in the window's title bar, above its container. */
export function ConversationHeader({ active = true, ...props }: ConversationHeaderProps) {
  // Unmounting, rather than hiding, also takes the row out of the title bar and stops the
  // observer.
  return active ? <PlacedHeader {...props} /> : null
}

function PlacedHeader({ title, leading, children }: ConversationHeaderProps) {
  const marker = useRef<HTMLDivElement>(null)
  // Passed uncalled, so React looks for the title bar once, at mount.
  const [titleBar] = useState(findTitleBar)
  const [left, setLeft] = useState(leastLeftPx)

  useLayoutEffect(() => {
    // The marker is measured through its parent because the header itself may sit elsewhere in the
    // document.
    const container = marker.current?.parentElement
    if (!titleBar || !container) return
    // A container at 240 puts the row at 256. One at 100 would give 116, so 144 wins.
    const follow = () => setLeft(Math.max(leastLeftPx, container.getBoundingClientRect().left + insetPx))
    follow()
    const observer = new ResizeObserver(follow)
    observer.observe(container)
    return () => observer.disconnect()
  }, [titleBar])

  const header = (
    <div className="vrd-bar vrd-conversation-header" style={titleBar ? { left } : undefined}>
      {leading}
      <h1 title={title}>{title}</h1>
      <span className="vrd-spacer" />
      {children}
    </div>
  )

  return (
    <>
      <div ref={marker} />
      {titleBar ? createPortal(header, titleBar) : header}
    </>
  )
}

function findTitleBar(): Element | null {
  return document.documentElement.dataset.platform === 'darwin' ? document.querySelector('.vrd-window-titlebar') : null
}

export function WorkspaceTabStrip({ children }: { children: ReactNode }) {
  return (
    <>
      <span className="vrd-bar-divider" />
      <nav className="vrd-workspace-tabs" aria-label="工作区">
        {children}
      </nav>
    </>
  )
}

interface WorkspaceTabButtonProps {
  isOpen: boolean
  /** A click on the open tab closes it. */
  closes?: boolean
  title?: string
  disabled?: boolean
  onClick: () => void
  children: string
}

export function WorkspaceTabButton({ isOpen, closes = false, ...button }: WorkspaceTabButtonProps) {
  // A tab that closes is a toggle and reports both states. Otherwise only the open tab carries
  // `aria-current`.
  const state = closes ? { 'aria-pressed': isOpen } : { 'aria-current': isOpen || undefined }
  return <button type="button" className={isOpen ? 'active' : undefined} {...state} {...button} />
}
