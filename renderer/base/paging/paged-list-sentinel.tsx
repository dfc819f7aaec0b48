import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import './paging.css'

interface PagedListSentinelProps {
  /** The element that scrolls. */
  viewport: RefObject<HTMLElement | null>
  /** What tells this list from the next. */
  resource: string
  offset: number
  enabled: boolean
  busy: boolean
  /** Its rejection means that the page is still missing. */
  load: () => Promise<unknown>
  /** For a page that shows the progress and the failure of its loads itself. */
  children?: ReactNode
}

const lookAheadPx = 96
const downwardKeys = ['ArrowDown', 'PageDown', 'End']
const statusTexts = { none: '', running: '正在加载…', failed: '加载未完成，继续向下滚动重试' }

/** Stands after a list and loads its next page on coming near the view. Only the user's movement retries a page. */
export function PagedListSentinel(props: PagedListSentinelProps) {
  return <PageTrigger key={JSON.stringify([props.resource, props.offset])} {...props} />
}

function PageTrigger({ viewport, enabled, busy, load, children }: PagedListSentinelProps) {
  const line = useRef<HTMLDivElement>(null)
  const run = useRef({ running: false, attempted: false })
  const [status, setStatus] = useState<keyof typeof statusTexts>('none')

  const trigger = useEffectEvent(async ({ rearm = false } = {}) => {
    if (run.current.running) return
    if (rearm) run.current.attempted = false
    if (run.current.attempted || !isInView(line.current, viewport.current)) return
    run.current = { running: true, attempted: true }
    setStatus('running')
    try {
      await load()
      setStatus('none')
    } catch {
      setStatus('failed')
    }
    run.current.running = false
  })

  useEffect(() => {
    const root = viewport.current
    if (!root || !line.current || !enabled || busy) return
    const listeners = new AbortController()
    const options = { passive: true, signal: listeners.signal }
    root.addEventListener('scroll', () => trigger({ rearm: !isInView(line.current, root) }), options)
    root.addEventListener('wheel', ({ deltaY }) => deltaY > 0 && trigger({ rearm: true }), options)
    root.addEventListener('touchend', () => trigger({ rearm: true }), options)
    root.addEventListener('keydown', ({ key }) => downwardKeys.includes(key) && trigger({ rearm: true }), options)
    // Both observers also report once when they begin.
    const nearing = new IntersectionObserver(() => trigger(), { root, rootMargin: `0px 0px ${lookAheadPx}px` })
    const resizing = new ResizeObserver(() => trigger())
    nearing.observe(line.current)
    resizing.observe(root)
    return () => {
      listeners.abort()
      nearing.disconnect()
      resizing.disconnect()
    }
  }, [viewport, enabled, busy])

  return (
    <div ref={line} className="vrd-tree-page-status" role="status">
      {children ?? statusTexts[status]}
    </div>
  )
}

function isInView(line: Element | null, viewport: Element | null): boolean {
  if (!line?.getClientRects().length || !viewport?.clientHeight) return false
  const own = line.getBoundingClientRect()
  const view = viewport.getBoundingClientRect()
  return own.bottom >= view.top && own.top <= view.bottom + lookAheadPx
}
