import { within } from '../../../lib/waiting/within.ts'
import type { Guest } from '../../../shell/index.ts'

// Both scripts run in a world of their own, where the page's scripts can't see or disturb them.
const capture = `(() => {
  const regions = []
  for (const element of document.querySelectorAll('*')) {
    if (regions.length === 128) break
    const { id, scrollLeft: left, scrollTop: top } = element
    if (element === document.scrollingElement || (!left && !top)) continue
    const path = []
    for (let node = element; node.parentElement; node = node.parentElement) {
      path.unshift([...node.parentElement.children].indexOf(node))
    }
    regions.push({ id, path, left, top })
  }
  return { left: scrollX, top: scrollY, regions }
})()`

// A page that is still drawing itself is too short at first, so this keeps trying until the user takes over.
const restore = `async saved => {
  const done = new AbortController()
  for (const type of ['wheel', 'touchstart', 'pointerdown', 'keydown']) {
    addEventListener(type, () => done.abort(), { capture: true, passive: true, signal: done.signal })
  }
  const find = ({ id, path }) =>
    (id && document.getElementById(id)) || path.reduce((node, index) => node?.children[index], document.documentElement)
  const reaches = (element, { left, top }) => {
    element?.scrollTo({ left, top, behavior: 'instant' })
    return element && Math.abs(element.scrollLeft - left) <= 1 && Math.abs(element.scrollTop - top) <= 1
  }
  for (const endsAt = performance.now() + 2000; !done.signal.aborted && performance.now() < endsAt; ) {
    const reached = [...saved.regions.map(region => reaches(find(region), region)), reaches(document.scrollingElement, saved)]
    if (reached.every(Boolean)) break
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  done.abort()
}`

/** Returns nothing when the page hangs or has gone. */
export const captureReadingPositions = (guest: Guest) => within(250, guest.evaluate(capture)).catch(() => undefined)

export const restoreReadingPositions = (guest: Guest, saved: unknown) =>
  guest.evaluate(`(${restore})(${JSON.stringify(saved)})`)
