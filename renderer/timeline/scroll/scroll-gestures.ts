const upwardKeys = ['ArrowUp', 'PageUp', 'Home']
const downwardKeys = ['ArrowDown', 'PageDown', 'End', ' ']

/** Reports whatever a person scrolls with. `upwards` is true too where the direction isn't known yet. */
export function listenForGestures(viewport: HTMLElement, signal: AbortSignal, onGesture: (upwards: boolean) => void) {
  const options = { passive: true, signal }
  const onKey = ({ key, shiftKey, target }: KeyboardEvent) => {
    if (target instanceof Element && target.matches('input, textarea, :read-write')) return
    if (upwardKeys.includes(key) || (key === ' ' && shiftKey)) onGesture(true)
    else if (downwardKeys.includes(key)) onGesture(false)
  }
  const onPress = ({ button, target }: PointerEvent) => {
    const isOnScrollBar = button === 0 && target === viewport
    if (isOnScrollBar) onGesture(true)
  }
  viewport.addEventListener('wheel', ({ deltaY }) => onGesture(deltaY < 0), options)
  viewport.addEventListener('touchstart', () => onGesture(true), options)
  viewport.addEventListener('pointerdown', onPress, options)
  viewport.addEventListener('keydown', onKey, options)
}
