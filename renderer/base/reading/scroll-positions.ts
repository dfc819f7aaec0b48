import { fieldsOf } from '../../../lib/pure/records.ts'

interface ScrollPosition {
  top: number
  left: number
}

/** Where the scrollers of a page stood, each under a key of the page's own. */
export type ScrollPositions = Record<string, ScrollPosition>

interface ScrollerRegion {
  region: HTMLElement
  /** By key, the selector that finds a scroller in the region. */
  scrollers: Record<string, string>
  stored: ScrollPositions
  remember: (key: string, position: ScrollPosition) => void
  /** Whether the content has its full height. Without it, all attempts are made. */
  isReady?: () => boolean
  mostAttempts: number
}

const leastAttempts = 3
const attemptEveryMs = 100

/** Those in a stored record that can be used. */
export function parseScrollPositions(record: unknown): ScrollPositions {
  const positions = Object.entries(fieldsOf(record)).flatMap(([key, position]) => {
    const fields = fieldsOf(position)
    const top = asDistance(fields.top)
    const left = asDistance(fields.left)
    return top === undefined || left === undefined ? [] : [[key, { top, left }] as const]
  })
  return Object.fromEntries(positions)
}

function asDistance(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, value) : undefined
}

/** Brings the scrollers back to where they stood, and remembers from then on where the user takes them. */
export function keepScrollPositions({ region, scrollers, stored, remember, ...options }: ScrollerRegion): () => void {
  const restoring = new AbortController()
  const known = Object.entries(scrollers).filter(([key]) => stored[key])
  let made = 0

  // Content may take a while to reach its height, and until then stops short of the stored place.
  function attempt() {
    for (const [key, selector] of known) region.querySelector(selector)?.scrollTo(stored[key])
    made++
    if (made >= options.mostAttempts || (made >= leastAttempts && options.isReady?.())) restoring.abort()
  }

  function record({ target }: Event) {
    if (!restoring.signal.aborted || !(target instanceof Element)) return
    const [key] = Object.entries(scrollers).find(([, selector]) => target.matches(selector)) ?? []
    if (key) remember(key, { top: Math.max(0, target.scrollTop), left: Math.max(0, target.scrollLeft) })
  }

  const timer = setInterval(attempt, attemptEveryMs)
  restoring.signal.addEventListener('abort', () => clearInterval(timer))
  for (const gesture of ['wheel', 'pointerdown', 'keydown']) {
    const listening = { capture: true, passive: true, signal: restoring.signal }
    region.addEventListener(gesture, () => restoring.abort(), listening)
  }
  region.addEventListener('scroll', record, { capture: true })
  if (known.length > 0) attempt()
  else restoring.abort()
  return () => {
    restoring.abort()
    region.removeEventListener('scroll', record, { capture: true })
  }
}
