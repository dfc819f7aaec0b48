/*
 * Turns drag events into a highlight flag and a list of dropped files. Each handler runs inside
 * `withFiles`, so a drag without files keeps its default behaviour and reaches the elements
 * around.
 */
import { type DragEvent, useRef, useState } from 'react'

interface DropTarget {
  accepts: boolean
  onFiles: (files: File[]) => void
  onError: (message: string) => void
}

export function carriesFiles(transfer: DataTransfer | null): boolean {
  return transfer?.types.includes('Files') ?? false
}

/** Makes an element a target for files from outside. */
export function useDropTarget({ accepts, onFiles, onError }: DropTarget) {
  // Each child that the pointer crosses is entered and left, too.
  const depth = useRef(0)
  const [isDragOver, setDragOver] = useState(false)

  const withFiles = (handle: (transfer: DataTransfer) => void) => (event: DragEvent) => {
    if (!carriesFiles(event.dataTransfer)) return
    event.preventDefault()
    event.stopPropagation()
    handle(event.dataTransfer)
  }

  const dropHandlers = {
    onDragEnter: withFiles(() => {
      // Entering a child fires before the parent is left: the depth goes 1, 2, 1, and the
      // highlight stays.
      depth.current++
      setDragOver(accepts)
    }),
    onDragOver: withFiles(transfer => {
      transfer.dropEffect = accepts ? 'copy' : 'none'
    }),
    onDragLeave: withFiles(() => {
      depth.current = Math.max(0, depth.current - 1)
      if (depth.current === 0) setDragOver(false)
    }),
    onDrop: withFiles(({ items, files }) => {
      depth.current = 0
      setDragOver(false)
      // One folder refuses the whole drop, with the files beside it.
      if ([...items].some(item => item.webkitGetAsEntry()?.isDirectory)) onError('暂不支持拖入文件夹，请选择文件。')
      else onFiles([...files])
    }),
  }
  return { isDragOver, dropHandlers }
}
