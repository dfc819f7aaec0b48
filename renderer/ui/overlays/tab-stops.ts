const tabStops = ':is(button, a[href], input, select, textarea, [tabindex]):not(:disabled, [tabindex="-1"])'

/** What the Tab key reaches in it, in order. */
export function tabStopsIn(area: HTMLElement): HTMLElement[] {
  return [...area.querySelectorAll<HTMLElement>(tabStops)].filter(stop => stop.checkVisibility())
}

/**
 * Called before a tab stop goes. Returns what finds the nearest one that can be used then, first of those behind it.
 * `useFocusAfterRemoval` gives the area, so that the last row's successor isn't somewhere else on the page.
 */
export function findNextTabStop(leaving: Element | null, area = document.body): () => HTMLElement | undefined {
  const stops = tabStopsIn(area)
  const place = stops.findIndex(stop => stop.isSameNode(leaving))
  const nearest = place < 0 ? [] : [...stops.slice(place + 1), ...stops.slice(0, place).reverse()]
  return () => nearest.find(stop => stop.isConnected && stop.matches(tabStops) && stop.checkVisibility())
}

/** From the last stop Tab goes on to the first, and from outside it comes in. */
export function keepTabInside(area: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== 'Tab') return
  const stops = tabStopsIn(area)
  if (event.shiftKey) stops.reverse()
  if (area.matches(':focus-within') && document.activeElement !== stops.at(-1)) return
  event.preventDefault()
  stops[0]?.focus()
}
