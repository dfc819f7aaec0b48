const blockedEvents = [
  'pointerdown',
  'mousedown',
  'click',
  'auxclick',
  'dblclick',
  'contextmenu',
  'keydown',
  'beforeinput',
  'dragover',
  'drop',
] as const

/**
 * Returns the switch that keeps the user's input from the page. It must listen before all others. The protocol's own
 * switch won't do: under it, a page misses that the focus has come back.
 */
export function createInputBlock(): (blocked: boolean) => void {
  // Input that a busy page couldn't take at once may arrive after the block has ended.
  let blockedUntil = 0
  const swallow = (event: Event) => {
    if (event.timeStamp >= blockedUntil || !event.isTrusted) return
    event.stopImmediatePropagation()
    // Preventing `dragover` would invite the drop.
    if (event.type !== 'dragover') event.preventDefault()
  }
  for (const name of blockedEvents) addEventListener(name, swallow, true)
  return blocked => {
    blockedUntil = blocked ? Number.POSITIVE_INFINITY : performance.now()
  }
}
