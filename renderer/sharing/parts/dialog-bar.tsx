/*
 * Draws the bar at the top of a sharing dialog: optional leading content, the title and a close
 * button.
 */
import type { ReactNode } from 'react'
import { CloseButton, DialogTitle } from '../../ui/index.ts'

interface DialogBarProps {
  title: string
  leading?: ReactNode
  closeLabel?: string
  focusesClose?: boolean
  onClose: () => void
}

/**
 * `onClose` is called without the click event.
 */
export function DialogBar({ title, leading, closeLabel = '关闭分享', focusesClose, onClose }: DialogBarProps) {
  return (
    <header className="vrd-bar">
      {leading}
      <DialogTitle>{title}</DialogTitle>
      <span className="vrd-spacer" />
      <CloseButton label={closeLabel} title="关闭" autoFocus={focusesClose} onClick={() => onClose()} />
    </header>
  )
}
