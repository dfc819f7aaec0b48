/*
 * Loads older history when the user moves towards the top of the conversation. The component
 * starts a watcher for each cursor, and the watcher asks for that cursor's page once the user is
 * engaged and the status line is near. A loaded page brings a new cursor, which ends the old
 * watcher and starts the next.
 */
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'

type LoadPage = (cursor: string, signal: AbortSignal) => Promise<unknown>

interface HistoryLoaderProps {
  viewport: RefObject<HTMLElement | null>
  cursor: string | null
  enabled: boolean
  load: LoadPage
}

interface LoaderRun {
  viewport: HTMLElement
  line: HTMLElement
  /** Once the user has headed for older messages, each further page comes by itself. */
  reader: { isEngaged: boolean }
  load: () => Promise<unknown>
  show: (status: string) => void
}

const lookAheadPx = 120
const upwardKeys = ['ArrowUp', 'PageUp', 'Home']

/** Stands above the first turn, and loads the page before it for a user who reads upwards. One for each session. */
export function HistoryLoader({ viewport, cursor, enabled, load }: HistoryLoaderProps) {
  const line = useRef<HTMLParagraphElement>(null)
  // A plain object that is written to directly: it outlasts the watcher of each cursor, and
  // changing it redraws nothing.
  const [reader] = useState({ isEngaged: false })
  const [status, show] = useState('')
  // The effect calls the latest `load` without depending on it. A new function in the props
  // therefore doesn't abort a running page.
  const loadPage = useEffectEvent(load)

  useEffect(() => {
    show('')
    if (!enabled || !cursor || !viewport.current || !line.current) return
    const run = new AbortController()
    const load = () => loadPage(cursor, run.signal)
    watchForReader({ viewport: viewport.current, line: line.current, reader, load, show }, run.signal)
    return () => run.abort()
  }, [viewport, reader, cursor, enabled])

  if (!cursor) return null
  return (
    <p ref={line} role="status" className="vrd-history-status">
      {status}
    </p>
  )
}

function watchForReader({ viewport, line, reader, load, show }: LoaderRun, signal: AbortSignal): void {
  // A watcher loads at most one page successfully: `loaded` is never left. Only `failed` returns
  // to `waiting`.
  let phase: 'waiting' | 'loading' | 'failed' | 'loaded' = 'waiting'

  async function tryLoad() {
    if (signal.aborted || !reader.isEngaged || phase !== 'waiting' || !isNear(line, viewport)) return
    phase = 'loading'
    show('正在加载更早记录…')
    const isLoaded = await load().then(
      () => true,
      () => false,
    )
    phase = isLoaded ? 'loaded' : 'failed'
    // After an abort the status belongs to the next watcher and mustn't be overwritten.
    if (!signal.aborted) show(isLoaded ? '' : '历史暂未加载，继续向上滚动重试')
  }

  function engage() {
    reader.isEngaged = true
    if (phase === 'failed') phase = 'waiting'
    void tryLoad()
  }

  function onScroll() {
    // Scrolling near the line doesn't retry a failed page at once. The line must first be left
    // behind, or the user must make an upward gesture, which calls `engage`.
    if (phase === 'failed' && !isNear(line, viewport)) phase = 'waiting'
    void tryLoad()
  }

  // A press on the scrollbar has the viewport itself as its target, while one on a message has an
  // element inside. It loads nothing yet: the scrolling that follows does.
  function onPress({ target }: PointerEvent) {
    reader.isEngaged ||= target === viewport
  }

  const options = { passive: true, signal }
  viewport.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && engage(), options)
  viewport.addEventListener('touchend', engage, options)
  viewport.addEventListener('keydown', event => isUpwardKey(event) && engage(), options)
  viewport.addEventListener('pointerdown', onPress, options)
  viewport.addEventListener('scroll', onScroll, options)
  // Both observers also report once when they begin.
  const nearing = new IntersectionObserver(tryLoad, { root: viewport, rootMargin: `${lookAheadPx}px 0px 0px` })
  const resizing = new ResizeObserver(tryLoad)
  nearing.observe(line)
  resizing.observe(viewport)
  // The listeners end with the signal by themselves, but observers take none and must be
  // disconnected.
  signal.addEventListener('abort', () => {
    nearing.disconnect()
    resizing.disconnect()
  })
}

/**
 * In editable text these keys move the caret, so they say nothing about reading upwards.
 */
function isUpwardKey({ key, target }: KeyboardEvent): boolean {
  return upwardKeys.includes(key) && !(target instanceof Element && target.matches('input, textarea, :read-write'))
}

/**
 * Something hidden has no height or no boxes and is never near. With the viewport's top at 100, a
 * line whose bottom is at -20 still counts, and one at -21 doesn't.
 */
function isNear(line: Element, viewport: Element): boolean {
  if (!viewport.clientHeight || line.getClientRects().length === 0) return false
  const own = line.getBoundingClientRect()
  const view = viewport.getBoundingClientRect()
  return own.bottom >= view.top - lookAheadPx && own.top <= view.bottom
}
