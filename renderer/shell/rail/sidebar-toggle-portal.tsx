/*
 * Puts the rail's toggle button into the title bar on macOS and Windows, and into the body on
 * other platforms or when no title bar is found.
 */
import { useState } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from '../../ui/index.ts'

interface SidebarTogglePortalProps {
  collapsed: boolean
  label: string
  onToggle: () => void
}

export function SidebarTogglePortal({ collapsed, label, onToggle }: SidebarTogglePortalProps) {
  // Looked up once, at the first render, so the title bar must be in the document by then.
  const [host] = useState(findHost)
  return createPortal(
    <IconButton
      className="vrd-rail-toggle"
      icon="PanelLeft"
      label={label}
      aria-expanded={!collapsed}
      onClick={onToggle}
    />,
    host,
  )
}

function findHost(): Element {
  const { platform } = document.documentElement.dataset
  const standsInTitleBar = platform === 'darwin' || platform === 'win32'
  return (standsInTitleBar && document.querySelector('.vrd-window-titlebar')) || document.body
}
