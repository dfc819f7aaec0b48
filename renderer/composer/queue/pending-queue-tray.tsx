/*
 * Lists the queued messages and lets them be reordered by dragging. A drag keeps its item's id in
 * a ref, and a drop turns the pointer's position into one `move` operation. Nothing is reordered
 * here: the rows change only when a new `queue` arrives in the props.
 */
import { type DragEvent, useRef } from 'react'
import type { ComposerQueue } from '../../../common/workbench/index.ts'
import { isItemLocked, QueueControls, type QueueControlsProps } from './queue-controls.tsx'
import type { QueueMessageProps } from './queue-message.tsx'
import { QueueMessage } from './queue-message.tsx'
import './queue.css'

interface PendingQueueTrayProps extends Omit<QueueControlsProps, 'item' | 'index'>, Omit<QueueMessageProps, 'item'> {
  queue: ComposerQueue
  executionLabel?: string
}

/** The messages that wait in a session's queue. Each click becomes one operation for the session manager. */
export function PendingQueueTray(props: PendingQueueTrayProps) {
  const { queue, busy, executionLabel, onAction } = props
  // Only a drag that began here counts, whatever data another one carries.
  const draggedId = useRef<string>(undefined)
  // Has to come after `useRef`, since React needs the same hooks on each render, also when the
  // queue is empty.
  if (queue.items.length === 0) return null

  function drop(event: DragEvent, index: number) {
    // Keeps the browser from handling the dropped data itself, and a surrounding drop target from
    // handling it a second time.
    event.preventDefault()
    event.stopPropagation()
    const { top, height } = event.currentTarget.getBoundingClientRect()
    // The upper half of a row means before it, the lower half before the next one. With a, b and
    // c, the lower half of b gives c, and the lower half of c gives no item, so `beforeId` is null
    // for the end.
    const next = queue.items[event.clientY > top + height / 2 ? index + 1 : index]
    if (draggedId.current) onAction({ type: 'move', id: draggedId.current, beforeId: next?.id ?? null })
    draggedId.current = undefined
  }

  return (
    <section className="vrd-queue" aria-label="待发送队列">
      {queue.paused && (
        <p role="status">
          <span>队列自动发送已暂停</span>
          {executionLabel && <span>当前执行：{executionLabel}</span>}
        </p>
      )}
      <ul>
        {queue.items.map((item, index) => (
          <li
            key={item.id}
            draggable={!isItemLocked(item) && !busy}
            onDragStart={({ dataTransfer }) => {
              draggedId.current = item.id
              dataTransfer.setData('application/vrd-queue', item.id)
              dataTransfer.effectAllowed = 'move'
            }}
            onDragEnd={() => {
              // Also fires when a drag is cancelled or ends elsewhere, so a later foreign drop
              // finds no leftover id.
              draggedId.current = undefined
            }}
            onDragOver={event => event.preventDefault()}
            onDrop={event => drop(event, index)}
          >
            <span className="vrd-queue-grip" aria-hidden="true">
              ⠿
            </span>
            <QueueMessage {...props} item={item} />
            <QueueControls {...props} item={item} index={index} />
          </li>
        ))}
      </ul>
    </section>
  )
}
