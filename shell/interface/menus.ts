import type { Point } from './geometry.ts'

export interface MenuEntry {
  label: string
  /** True unless given. */
  enabled?: boolean
  click?: () => void
  submenu?: readonly MenuItem[]
}

export type MenuItem = MenuEntry | 'separator'

export interface OpenMenu {
  /** Resolves when the menu has gone, after the `click` of a chosen entry was called. */
  readonly closed: Promise<void>
  /** Changes the entries while the menu stands. */
  update(items: readonly MenuItem[]): void
  close(): void
}

export interface Menus {
  /** Shows a menu at a point of the main window's page and keeps it inside. It takes the place of an open one. */
  popup(items: readonly MenuItem[], at: Point): OpenMenu
}
