import type { KeyboardEvent } from 'react'

export const panelClass = 'vrd-home-context-panel'

/** The arrow keys open a menu from its button, and walk round its entries. */
export function menuArrowNavigation(event: KeyboardEvent): void {
  const { key, target } = event
  if (!(target instanceof HTMLButtonElement) || target.disabled) return
  const inside = target.closest(`.${panelClass}`)
  const panel = inside ?? document.getElementById(target.getAttribute('aria-controls') ?? '')
  if (!panel || !['ArrowDown', 'ArrowUp', ...(inside ? ['Home', 'End'] : [])].includes(key)) return
  event.preventDefault()
  if (!panel.matches(':popover-open')) target.click()

  const entries = [...panel.querySelectorAll<HTMLElement>('button:enabled')]
  const place = entries.indexOf(target)
  const moves = { Home: 0, End: -1, ArrowDown: (place + 1) % entries.length, ArrowUp: inside ? place - 1 : -1 }
  const current = inside ? undefined : entries.find(entry => entry.ariaCurrent === 'true')
  const next = current ?? entries.at(moves[key as keyof typeof moves])
  next?.focus()
}
