import { type DragEvent, useEffect, useState } from 'react'

const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files')

/** Whether files hover over a box, and the handlers that find out. Entering a child counts before leaving its parent. */
export function useFileDrag(enabled: boolean, onDrop: (data: DataTransfer) => void) {
  const [depth, setDepth] = useState(0)
  if (depth > 0 && !enabled) setDepth(0)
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

  const forFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!carriesFiles(event)) return
    event.preventDefault()
    handle(event)
  }
  const handlers = {
    onDragEnter: forFiles(() => setDepth(count => count + 1)),
    onDragLeave: forFiles(() => setDepth(count => Math.max(0, count - 1))),
    onDragOver: forFiles(({ dataTransfer }) => {
      dataTransfer.dropEffect = enabled ? 'copy' : 'none'
      setDepth(count => Math.max(1, count))
    }),
    onDrop: forFiles(({ dataTransfer }) => {
      setDepth(0)
      if (enabled) onDrop(dataTransfer)
    }),
  }
  return { isOver, handlers }
}
