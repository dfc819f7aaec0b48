/*
 * Shows a picture behind a square view and lets the user move it by pointer or arrow keys and
 * scale it with a slider. The component keeps no framing of its own: the handlers send the wanted
 * offset or zoom to the store, and the next render computes size and position from the store's
 * `crop`. Offsets are in pixels from the centred position.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react'
import { useStore } from '../../base/index.ts'
import { Label } from '../../ui/index.ts'
import type { AvatarPickerStore } from './avatar-picker-store.ts'
import { cropGeometry, cropViewEdge, zoomRange } from './crop-geometry.ts'
import type { CropSource } from './crop-source.ts'

const keyStepPx = 8
const keyDirections: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

export function AvatarCropper({ store, source }: { store: AvatarPickerStore; source: CropSource }) {
  const { crop, running } = useStore(store)
  const { zoom, x, y, width, height } = cropGeometry(source, cropViewEdge, crop)
  /** Where the pointer would be with the picture centred. */
  const anchor = useRef({ x: 0, y: 0 })

  function grab(event: PointerEvent) {
    // With the capture, moves keep arriving when the pointer leaves the view. It ends by itself on
    // release, so no handler for that is needed.
    event.currentTarget.setPointerCapture(event.pointerId)
    // Grabbed at 200 with an offset of 30, the anchor is 170. Moving to 215 then asks for 45, so
    // the picture doesn't jump on the first move.
    anchor.current = { x: event.clientX - x, y: event.clientY - y }
  }

  function drag(event: PointerEvent) {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return
    store.moveTo(event.clientX - anchor.current.x, event.clientY - anchor.current.y)
  }

  function nudge(event: KeyboardEvent) {
    const direction = keyDirections[event.key]
    if (!direction) return
    // Otherwise the arrow keys would also scroll what surrounds the view.
    event.preventDefault()
    store.moveTo(x + direction[0] * keyStepPx, y + direction[1] * keyStepPx)
  }

  return (
    <div className="vrd-avatar-cropper" style={{ width: cropViewEdge }}>
      <div
        ref={takeFocus}
        role="img"
        aria-label="裁剪头像预览"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move the picture.
        tabIndex={0}
        onPointerDown={grab}
        onPointerMove={drag}
        onKeyDown={nudge}
      >
        <img
          src={source.url}
          alt=""
          draggable={false}
          style={{ width, height, left: (cropViewEdge - width) / 2 + x, top: (cropViewEdge - height) / 2 + y }}
        />
      </div>
      <Label>
        缩放
        <input
          type="range"
          aria-label="缩放"
          {...zoomRange}
          step={0.01}
          value={zoom}
          disabled={running === 'saving'}
          onChange={event => store.zoomTo(event.target.valueAsNumber)}
        />
        <small>{Math.round(zoom * 100)}%</small>
      </Label>
    </div>
  )
}

/** The button that led here is gone. */
function takeFocus(element: HTMLElement | null) {
  element?.focus()
}
