import { type ReactNode, startTransition, useEffect, useEffectEvent, useRef, useState } from 'react'
import { inBatches } from '../../../lib/pure/in-batches.ts'

/** Tells whenever the element that gets the returned ref comes within `marginPx` of the list's view, or leaves it. */
function useNearView<Watched extends HTMLElement>(marginPx: number, onChange: (isNear: boolean) => void) {
  const ref = useRef<Watched>(null)
  const changed = useEffectEvent(onChange)
  useEffect(() => {
    const element = ref.current
    if (!element) return
    const observer = new IntersectionObserver(entries => changed(entries.at(-1)?.isIntersecting ?? false), {
      root: element.closest('.vrd-projects-scroll'),
      rootMargin: `${marginPx}px 0px`,
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [marginPx])
  return ref
}

/** Rows have menus and tooltips, which cost too much for thousands. Far from the view only their room is kept. */
export function useRowsNearView<Holder extends HTMLElement>(rowCount: number) {
  const [isNear, setNear] = useState(false)
  const ref = useNearView<Holder>(200, comesNear => {
    const hasFocus = ref.current?.matches(':focus-within') ?? false
    startTransition(() => setNear(comesNear || hasFocus))
  })
  return { isNear, holder: { ref, style: { minHeight: `calc(${rowCount} * var(--vrd-sidebar-row-pitch))` } } }
}

function RowsNearView({ count, children }: { count: number; children: () => ReactNode }) {
  const { isNear, holder } = useRowsNearView<HTMLDivElement>(count)
  return <div {...holder}>{isNear && children()}</div>
}

const rowsPerBlock = 10

export function ListNearView<Item>({ items, children }: { items: Item[]; children: (item: Item) => ReactNode }) {
  return inBatches(items, rowsPerBlock).map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: A block is nothing but its place.
    <RowsNearView key={index} count={block.length}>
      {() => block.map(children)}
    </RowsNearView>
  ))
}

/** Calls `onNear` when it comes into view, or is in view when it is drawn. */
export function Sentinel({ marginPx, onNear }: { marginPx: number; onNear: () => void }) {
  return <div ref={useNearView<HTMLDivElement>(marginPx, isNear => isNear && onNear())} />
}
