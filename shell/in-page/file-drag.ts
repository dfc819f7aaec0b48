import type { WindowHelper } from '../wire/window-helper.ts'
import { element } from './element.ts'

/**
 * Only a page can begin a drag, and only in answer to the mouse. So a handle with the file is laid under the pointer
 * while the user still holds the button, and the main process moves the mouse on it.
 */
export function createFileDrag(): Pick<WindowHelper, 'prepareDrag' | 'placeDragHandle' | 'removeDragHandle'> {
  const input = element('input', { type: 'file' })
  let pointer: { x: number; y: number } | null = null
  let handle: HTMLCanvasElement | undefined
  let begun = false

  for (const name of ['mousedown', 'mousemove', 'mouseup', 'dragend'] as const) {
    const follow = (event: MouseEvent) => {
      if (event.isTrusted) pointer = event.buttons & 1 ? { x: event.clientX, y: event.clientY } : null
    }
    addEventListener(name, follow, { capture: true, passive: true })
  }
  addEventListener(
    'dragstart',
    event => {
      const file = input.files?.[0]
      if (event.target !== handle || !file || !event.isTrusted || !event.dataTransfer) return
      // The page would take it for a second drag of its own.
      event.stopImmediatePropagation()
      event.dataTransfer.items.add(file)
      event.dataTransfer.effectAllowed = 'copy'
      begun = true
    },
    { capture: true },
  )

  return {
    prepareDrag: () => input,
    placeDragHandle({ width, height, rgba }) {
      if (!pointer) return null
      begun = false
      handle = element('canvas', { width, height, draggable: true, popover: 'manual' })
      handle.getContext('2d')?.putImageData(new ImageData(Uint8ClampedArray.from(rgba), width, height), 0, 0)
      const place = `left: ${pointer.x - width / 2}px; top: ${pointer.y - height / 2}px`
      handle.style.cssText = `all: unset; position: fixed; -webkit-user-drag: element; user-select: none; ${place}`
      // Everything outside an open modal dialog is inert.
      const parent = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.documentElement
      parent.appendChild(handle).showPopover()
      return pointer
    },
    removeDragHandle() {
      handle?.remove()
      handle = undefined
      return begun
    },
  }
}
