/*
 * Moves the focus among a menu's enabled buttons. Key events from the trigger and from the panel
 * both come here, told apart by whether the panel contains the target.
 */
import type { KeyboardEvent } from 'react'

/** The arrow keys open a popover from its button, and walk round its entries. */
export function moveInMenu(event: KeyboardEvent, panel: Element): void {
  const { key, target } = event
  if (!(target instanceof HTMLButtonElement) || target.disabled) return
  const inside = panel.contains(target)
  if (!['ArrowDown', 'ArrowUp', ...(inside ? ['Home', 'End'] : [])].includes(key)) return
  event.preventDefault()
  // The click opens the panel at once; entries of a closed popover couldn't take the focus.
  if (!panel.matches(':popover-open')) target.click()

  const entries = [...panel.querySelectorAll<HTMLElement>('button:enabled')]
  const place = entries.indexOf(target)
  // From the trigger `place` is -1, so ArrowDown gives 0. ArrowUp on the first entry gives -1,
  // which `at` reads as the last.
  const moves = { Home: 0, End: -1, ArrowDown: (place + 1) % entries.length, ArrowUp: inside ? place - 1 : -1 }
  const current = inside
    ? undefined
    : entries.find(entry => entry.matches('[aria-current="true"], [aria-checked="true"]'))
  const next = current ?? entries.at(moves[key as keyof typeof moves])
  next?.focus()
}
