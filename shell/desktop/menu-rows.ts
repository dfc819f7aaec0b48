import type { MenuEntry, MenuItem } from '../interface/menus.ts'
import type { MenuRow } from '../wire/window-helper.ts'

export interface NumberedMenu {
  rows: MenuRow[]
  /** Calls the entry's `click`, unless it is disabled. */
  choose(id: number): void
}

/** Gives each entry a number from 1, so that a menu can be drawn in another process. */
export function numberMenu(items: readonly MenuItem[]): NumberedMenu {
  const entries: MenuEntry[] = []
  const toRow = (item: MenuItem): MenuRow =>
    item === 'separator'
      ? item
      : { id: entries.push(item), label: item.label, enabled: item.enabled ?? true, submenu: item.submenu?.map(toRow) }
  return {
    rows: items.map(toRow),
    choose(id) {
      const entry = entries[id - 1]
      if (entry?.enabled !== false) entry?.click?.()
    },
  }
}
