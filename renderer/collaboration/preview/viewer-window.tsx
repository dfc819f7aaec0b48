/*
 * Draws a dialog that can be moved away from the centre. Pointer drags, arrow keys and changes of
 * size all go through `moveTo`, which keeps the panel within the window and stores the offset that
 * becomes its `left` and `top`. Other keys are left to the caller's `onKeyDown`.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import type { Point } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { CloseButton, Dialog, DialogContent, DialogTitle } from '../../ui/index.ts'
import { isPlainKey } from './preview-props.ts'
import { useClampedDrag } from './use-clamped-drag.ts'
import './preview.css'

const edgePx = 16
/** Below the desktop window's own title bar. */
const topPx = 48
const directions: Record<string, Point> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

interface ViewerWindowProps {
  name: string
  onClose: () => void
  onKeyDown: (event: KeyboardEvent) => void
  children: ReactNode
}

/** A dialog that can be moved by its title bar, to see the messages behind it. */
export function ViewerWindow({ name, onClose, onKeyDown, children }: ViewerWindowProps) {
  const { translate } = useMessages('collaboration')
  const panel = useRef<HTMLDivElement>(null)
  const closeButton = useRef<HTMLButtonElement>(null)
  const [offset, setOffset] = useState({ x: 0, y: 0 })
  const drag = useClampedDrag(offset, moveTo, panel)

  function moveTo({ x, y }: Point) {
    const { offsetWidth = 0, offsetHeight = 0 } = panel.current ?? {}
    const side = (innerWidth - offsetWidth) / 2
    // The gap above the panel at offset 0, where it is centred but drawn `edgePx` lower. In a
    // window 1000 px high, a panel of 600 has 216 above and 184 below, so `y` runs from -168 to
    // 168.
    const above = (innerHeight - offsetHeight) / 2 + edgePx
    const below = innerHeight - offsetHeight - above
    setOffset({ x: clamp(x, edgePx - side, side - edgePx), y: clamp(y, topPx - above, below - edgePx) })
  }

  function moveByKey(event: KeyboardEvent) {
    const direction = directions[event.key]
    // Only keys on the bar itself count, so the close button inside it keeps its own. Shift is not
    // among the modifiers that `isPlainKey` refuses, since it makes the step longer.
    if (event.target !== event.currentTarget || !isPlainKey(event) || !(direction || event.key === 'Home')) return
    // The event still bubbles to the dialog's `onKeyDown`. A handler there that asks `isPlainKey`
    // sees this mark and passes over the key, so an arrow doesn't also page the gallery.
    event.preventDefault()
    const step = event.shiftKey ? 40 : 10
    moveTo(direction ? { x: offset.x + direction.x * step, y: offset.y + direction.y * step } : { x: 0, y: 0 })
  }

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        ref={panel}
        size="lg"
        className="collaboration-image-viewer"
        data-collaboration-image-viewer
        style={{ left: offset.x, top: offset.y + edgePx }}
        showCloseButton={false}
        onKeyDown={onKeyDown}
        onOpenAutoFocus={() => closeButton.current?.focus()}
      >
        <div
          role="toolbar"
          className="vrd-bar"
          aria-label="预览窗口位置，方向键移动，Home 居中"
          title="拖动标题栏移动窗口"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move the dialog from here.
          tabIndex={0}
          data-image-window-handle
          onKeyDown={moveByKey}
          {...drag}
        >
          <DialogTitle title={name}>{name}</DialogTitle>
          <span className="vrd-spacer" />
          <CloseButton ref={closeButton} label={translate('direct.closePreview')} onClick={onClose} />
        </div>
        {children}
      </DialogContent>
    </Dialog>
  )
}
