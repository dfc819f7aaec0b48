/*
 * Shows a menu in the window's page and turns the number that comes back into a click on the
 * entry. `closed` settles after that click, or without one when the call fails.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Point } from '../interface/geometry.ts'
import type { MenuItem, Menus, OpenMenu } from '../interface/menus.ts'
import type { WindowHolder } from '../window/window-holder.ts'
import { numberMenu } from './menu-rows.ts'

export class PageMenus implements Menus {
  private open: OpenMenu | undefined

  constructor(private readonly holder: WindowHolder) {}

  popup(items: readonly MenuItem[], { x, y }: Point): OpenMenu {
    let numbered = numberMenu(items)
    const helper = () => this.holder.livePage().helper
    // Being async, it turns a missing page into a rejection too, which ends the menu without a
    // choice.
    const show = async () => helper().call('showMenu', numbered.rows, x, y)
    // A call fails when the page has gone, and its menu with it.
    const whileOpen = (call: () => Promise<void>) => {
      if (this.open === menu) call().catch(() => {})
    }
    const finish = (id: number | null) => {
      // A later `popup` may have taken the place already, and its menu must stay the open one.
      if (this.open === menu) this.open = undefined
      if (id !== null) numbered.choose(id)
    }
    const menu: OpenMenu = {
      closed: show().then(finish, () => finish(null)),
      update: items => {
        const drawn = numbered.rows
        // Replaced even when the rows are equal, since the new entries may have other `click`
        // functions.
        numbered = numberMenu(items)
        // Drawing anew would swallow a click that is under way.
        if (!isDeepStrictEqual(drawn, numbered.rows)) whileOpen(async () => helper().call('updateMenu', numbered.rows))
      },
      close: () => whileOpen(async () => helper().call('closeMenu')),
    }
    this.open = menu
    return menu
  }
}
