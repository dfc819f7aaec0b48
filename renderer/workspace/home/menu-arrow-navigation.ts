import type { KeyboardEvent } from 'react'
import { moveInMenu } from '../../ui/index.ts'

export const panelClass = 'vrd-home-context-panel'

/** For the row of pickers below the home box. A picker that is a menu has seen to the key itself. */
export function menuArrowNavigation(event: KeyboardEvent): void {
  const { target } = event
  if (event.defaultPrevented || !(target instanceof Element)) return
  const panel = target.closest(`.${panelClass}`) ?? document.getElementById(target.getAttribute('aria-controls') ?? '')
  if (panel) moveInMenu(event, panel)
}
