import './drag.css'
import { type DragEvent, type ReactNode, useEffect, useRef } from 'react'
import type { DragSource } from '../../../common/drive/index.ts'
import { useOwnedStore, useStore } from '../store/index.ts'
import { FileDragStore, savedVersionNote } from './file-drag-store.ts'

interface ExternalFileDragSourceProps {
  source: DragSource
  enabled?: boolean
  /** The file has unsaved edits. */
  dirty?: boolean
  children: ReactNode
}

const renewalIntervalMs = 6000

/** Lets the file that it wraps be dragged out of the window, into another program. */
export function ExternalFileDragSource({
  source,
  enabled = true,
  dirty = false,
  children,
}: ExternalFileDragSourceProps) {
  const store = useOwnedStore(() => new FileDragStore())
  const { phase, status } = useStore(store)
  const ref = useRef<HTMLDivElement>(null)

  // Callers write the source inline, so it is compared by what it holds.
  const sourceJson = enabled ? JSON.stringify(source) : undefined
  useEffect(() => {
    const current: DragSource | undefined = sourceJson && JSON.parse(sourceJson)
    store.reset(current)
    if (current && ref.current) return prepareWhileOnScreen(ref.current, current, store)
  }, [store, sourceJson])

  function beginDrag(event: DragEvent) {
    if (!enabled) return
    event.stopPropagation()
    if (source.kind === 'project-file') event.dataTransfer.setData('application/vrd-file', source.relativePath)
    // The page's own drag carries no file. The main process starts one that does.
    event.preventDefault()
    store.beginDrag({ dirty })
  }

  const prepare = () => void store.prepare({ passive: false })
  const title = dirty ? savedVersionNote : status || '拖出文件到其他应用'
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the wrapped view is the control; this only notices the way to it
    <div
      ref={ref}
      className="vrd-file-drag"
      draggable={enabled}
      data-drag-state={phase}
      title={enabled ? title : undefined}
      onPointerEnter={prepare}
      onFocus={prepare}
      onDragStartCapture={beginDrag}
    >
      {children}
      {status && (
        <small className="vrd-file-drag-status" role="status">
          {status}
        </small>
      )}
    </div>
  )
}

/** Each ticket for an attachment costs a request, so those are renewed only under the pointer or the focus. */
function prepareWhileOnScreen(element: HTMLElement, source: DragSource, store: FileDragStore): () => void {
  let timer: number | undefined
  function renew() {
    const isWanted = source.kind === 'project-file' || element.matches(':hover, :focus-within')
    if (isWanted && !document.hidden) void store.prepare({ passive: true })
  }
  const observer = new IntersectionObserver(entries => {
    clearInterval(timer)
    if (!entries.at(-1)?.isIntersecting) return
    void store.prepare({ passive: true })
    timer = window.setInterval(renew, renewalIntervalMs)
  })
  observer.observe(element)
  return () => {
    observer.disconnect()
    clearInterval(timer)
  }
}
