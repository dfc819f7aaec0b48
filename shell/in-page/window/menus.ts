import type { WindowHelper } from '../../wire/window-helper.ts'
import { PopupMenu } from './popup-menu.ts'

/** Called before the page's scripts run, so that an open menu gets the keys first and keeps them. */
export function createMenus(): Pick<WindowHelper, 'showMenu' | 'updateMenu' | 'closeMenu'> {
  let open: PopupMenu | undefined

  addEventListener(
    'keydown',
    event => {
      if (!open || !event.isTrusted) return
      event.stopImmediatePropagation()
      open.pressKey(event)
    },
    { capture: true },
  )
  addEventListener('blur', () => open?.close())
  addEventListener('resize', () => open?.close())

  return {
    async showMenu(rows, x, y) {
      open?.close()
      const menu = new PopupMenu(rows, x, y)
      open = menu
      const id = await menu.chosen
      if (open === menu) open = undefined
      return id
    },
    updateMenu: rows => open?.update(rows),
    closeMenu: () => open?.close(),
  }
}
