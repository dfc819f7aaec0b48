import { type DragEvent, useEffect, useState } from 'react'

interface FileDragOptions {
  accepts: boolean
  onFiles: (files: File[]) => void
  /** For a drop that holds a folder, of which nothing is taken. */
  onFolder: () => void
}

export function carriesFiles(transfer: DataTransfer | null): boolean {
  return transfer?.types.includes('Files') ?? false
}

/** Whether files hover over a box, and the handlers that find out. Entering a child counts before leaving its parent. */
export function useFileDrag({ accepts, onFiles, onFolder }: FileDragOptions) {
  const [depth, setDepth] = useState(0)
  if (depth > 0 && !accepts) setDepth(0)
  const isOver = depth > 0

  // A drag that ends elsewhere, or is called off, doesn't always leave first.
  useEffect(() => {
    if (!isOver) return
    const listening = new AbortController()
    const { signal } = listening
    for (const name of ['dragend', 'drop', 'blur', 'pointermove'])
      window.addEventListener(name, () => setDepth(0), { signal })
    window.addEventListener('keydown', ({ key }) => key === 'Escape' && setDepth(0), { signal })
    return () => listening.abort()
  }, [isOver])

  const forFiles = (handle: (transfer: DataTransfer) => void) => (event: DragEvent) => {
    if (!carriesFiles(event.dataTransfer)) return
    event.preventDefault()
    event.stopPropagation()
    handle(event.dataTransfer)
  }
  const handlers = {
    onDragEnter: forFiles(() => setDepth(count => count + 1)),
    onDragLeave: forFiles(() => setDepth(count => Math.max(0, count - 1))),
    onDragOver: forFiles(transfer => {
      transfer.dropEffect = accepts ? 'copy' : 'none'
      setDepth(count => Math.max(1, count))
    }),
    onDrop: forFiles(({ items, files }) => {
      setDepth(0)
      if (!accepts) return
      if ([...items].some(item => item.webkitGetAsEntry()?.isDirectory)) onFolder()
      else onFiles([...files])
    }),
  }
  return { isOver, handlers }
}
