import { type ReactNode, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import type { ListedRow } from './row-heights.ts'
import { VirtualRows, type VirtualRowsDependencies } from './virtual-rows.ts'

/** Another revision goes to the same message again. */
export interface LocateRequest {
  messageId: string
  revision: number
  /** How far the view's top is to lie in its row. Without it the row is centred. */
  offset?: number
}

interface VirtualMessageListProps<Item> extends VirtualRowsDependencies {
  items: Item[]
  viewport: RefObject<HTMLElement | null>
  locate?: LocateRequest
  onLocated?: () => void
  /** After rows were drawn or have changed their size, and the list has found its place again. */
  onSettled?: () => void
  children: (message: Item, previous: Item | undefined) => ReactNode
}

/** Draws only the rows near the view. It belongs to one conversation: another needs another `key`. */
export function VirtualMessageList<Item extends ListedRow>(props: VirtualMessageListProps<Item>) {
  const { items, viewport, locate, onLocated, onSettled, children, ...kept } = props
  const rows = useOwnedStore(() => new VirtualRows(kept))
  const list = useRef<HTMLDivElement>(null)
  const located = useRef('')
  useStore(rows)

  const request = locate ? `${locate.messageId}:${locate.revision}` : ''
  const findTarget = () =>
    located.current === request ? undefined : items.find(item => item.message_id === locate?.messageId)?.message_id
  const { start, end, above, below } = rows.band(items, findTarget())

  const settle = useEffectEvent(() => {
    // The viewport's own reference is set after this effect when both appear together.
    const scroller = viewport.current ?? list.current?.parentElement
    if (!scroller || !list.current) return
    const target = findTarget()
    rows.settle(scroller, list.current, items, target, locate?.offset)
    if (target && scroller.clientHeight > 0) {
      located.current = request
      onLocated?.()
    }
    onSettled?.()
  })
  useLayoutEffect(() => settle())

  useEffect(() => {
    const scroller = viewport.current
    const element = list.current
    if (!scroller || !element) return
    const sizes = new ResizeObserver(() => settle())
    for (const watched of [scroller, element]) sizes.observe(watched)
    const onScroll = () => rows.noteScroll(scroller, element)
    scroller.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      sizes.disconnect()
      scroller.removeEventListener('scroll', onScroll)
    }
  }, [rows, viewport])

  return (
    <div ref={list} style={{ paddingTop: above, paddingBottom: below }}>
      {items.slice(start, end).map((message, index) => (
        <div key={message.message_id} data-message-id={message.message_id} data-message-measure={message.message_id}>
          {children(message, items[start + index - 1])}
        </div>
      ))}
    </div>
  )
}

/** Whether the end of that message's row lies in the view. */
export function isMessageMeasuredVisible(viewport: HTMLElement, messageId: string): boolean {
  const row = viewport.querySelector(`[data-message-measure="${CSS.escape(messageId)}"]`)
  const { top, bottom } = viewport.getBoundingClientRect()
  const end = row?.getBoundingClientRect().bottom ?? top
  return end > top && end <= bottom + 4
}
