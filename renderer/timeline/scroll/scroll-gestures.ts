const upwardKeys = ['ArrowUp', 'PageUp', 'Home']
const downwardKeys = ['ArrowDown', 'PageDown', 'End', ' ']

/** Reports whatever a person scrolls with. `upwards` is true too where the direction isn't known yet. */
export function listenForGestures(viewport: HTMLElement, signal: AbortSignal, onGesture: (upwards: boolean) => void) {
  const options = { passive: true, signal }
  const onKey = (event: KeyboardEvent) => {
    const { key, shiftKey, target } = event
    if (target instanceof Element && target.matches('input, textarea, :read-write')) return
    if (upwardKeys.includes(key) || (key === ' ' && shiftKey)) onGesture(true)
    else if (downwardKeys.includes(key)) onGesture(false)
    if ((key === 'Home' || key === 'End') && !shiftKey) leapToEdge(viewport, event)
  }
  const onPress = ({ button, target }: PointerEvent) => {
    const isOnScrollBar = button === 0 && target === viewport
    if (isOnScrollBar) onGesture(true)
  }
  viewport.addEventListener('wheel', ({ deltaY }) => onGesture(deltaY < 0), options)
  viewport.addEventListener('touchstart', () => onGesture(true), options)
  viewport.addEventListener('pointerdown', onPress, options)
  viewport.addEventListener('keydown', onKey, { signal })
}

/** The browser would glide there and stop short, since the turns on the way change their heights as they are drawn. */
function leapToEdge(viewport: HTMLElement, event: KeyboardEvent): void {
  const path = event.composedPath()
  if (event.defaultPrevented || path.slice(0, path.indexOf(viewport)).some(scrollsByItself)) return
  event.preventDefault()
  viewport.scrollTop = event.key === 'Home' ? 0 : viewport.scrollHeight
}

function scrollsByItself(target: EventTarget): boolean {
  if (!(target instanceof Element)) return false
  return target.scrollHeight > target.clientHeight && getComputedStyle(target).overflowY === 'auto'
}
