import type { Timers } from '../../../lib/waiting/timers.ts'
import type { MenuItem, Menus, OpenMenu, Point } from '../../../shell/index.ts'

interface MenuSource {
  /** Returns nothing once the menu has lost its point. */
  items(): MenuItem[] | undefined
  at: Point
  checkEveryMs: number
}

/** The browser's one open menu, which follows what it shows. */
export class WatchedMenu {
  private open: OpenMenu | undefined

  constructor(private readonly dependencies: { menus: Menus; timers: Timers }) {}

  /** Resolves when the menu has gone. */
  async show({ items, at, checkEveryMs }: MenuSource): Promise<void> {
    let shown = items()
    if (!shown) return
    const menu = this.dependencies.menus.popup(shown, at)
    this.open = menu
    const stopChecking = this.dependencies.timers.every(checkEveryMs, () => {
      const current = items()
      if (!current) menu.close()
      else if (JSON.stringify(current) !== JSON.stringify(shown)) menu.update(current)
      shown = current
    })
    await menu.closed
    stopChecking()
    if (this.open === menu) this.open = undefined
  }

  close(): void {
    this.open?.close()
  }
}
