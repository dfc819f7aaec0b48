import type { WindowHelper } from '../../wire/window-helper.ts'
import { element } from '../element.ts'

/** Marks a drag as the shell's own. */
const mark = 'application/x-shell-file'

/**
 * Only a page can begin a drag, and only in answer to the mouse. So a handle with the file is laid under the pointer
 * while the user still holds the button, the main process presses it, and the user's next move drags it.
 */
export function createFileDrag(): Pick<WindowHelper, 'prepareDrag' | 'placeDragHandle' | 'dragOutcome'> {
  const input = element('input', { type: 'file' })
  const handle = element('canvas', { draggable: true, popover: 'manual' })
  let pointer: { x: number; y: number } | null = null
  let outcome = Promise.withResolvers<boolean>()

  function finish(dragged: boolean): void {
    outcome.resolve(dragged)
    // Chromium takes its picture of the handle after `dragstart`.
    if (dragged) setTimeout(() => handle.remove())
    else handle.remove()
  }

  function follow({ isTrusted, buttons, clientX: x, clientY: y }: MouseEvent): void {
    if (!isTrusted) return
    pointer = buttons & 1 ? { x, y } : null
    if (!pointer) finish(false)
  }

  function load(event: DragEvent): void {
    const file = input.files?.[0]
    if (event.target !== handle || !file || !event.isTrusted || !event.dataTransfer) return
    // The page would take it for a second drag of its own.
    event.stopImmediatePropagation()
    event.dataTransfer.items.add(file)
    event.dataTransfer.setData(mark, 'file')
    event.dataTransfer.effectAllowed = 'copy'
    // No `mouseup` follows a drag.
    pointer = null
    finish(true)
  }

  for (const name of ['pointerdown', 'pointermove', 'pointerup'] as const) addEventListener(name, follow, true)
  addEventListener('dragstart', load, true)
  for (const name of ['dragenter', 'dragover', 'dragleave', 'drop'] as const) {
    addEventListener(name, event => repeatWithFile(event, input.files?.[0]), true)
  }

  return {
    prepareDrag: () => input,
    placeDragHandle({ width, height, rgba }) {
      finish(false)
      if (!pointer) return null
      outcome = Promise.withResolvers()
      handle.width = width
      handle.height = height
      handle.getContext('2d')?.putImageData(new ImageData(Uint8ClampedArray.from(rgba), width, height), 0, 0)
      const place = `left: ${pointer.x - width / 2}px; top: ${pointer.y - height / 2}px`
      handle.style.cssText = `all: unset; position: fixed; -webkit-user-drag: element; user-select: none; ${place}`
      // Everything outside an open modal dialog is inert.
      const parent = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.documentElement
      parent.appendChild(handle).showPopover()
      return pointer
    },
    dragOutcome: () => outcome.promise,
  }
}

/** Chromium takes the files out of a drag that comes back to a page, so the page is told anew, with the file. */
function repeatWithFile(event: DragEvent, file: File | undefined): void {
  if (!file || !event.isTrusted || !event.dataTransfer?.types.includes(mark)) return
  event.stopImmediatePropagation()
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(file)
  const { type, clientX, clientY, relatedTarget, cancelable } = event
  const init = { dataTransfer, clientX, clientY, relatedTarget, cancelable, bubbles: true, composed: true }
  if (event.target?.dispatchEvent(new DragEvent(type, init)) === false) event.preventDefault()
}
