/*
 * Draws rows of entries as stacked panels inside one modal dialog and settles `chosen` with the
 * pressed entry's id, or with null when the menu goes another way. `levels` ties the parts
 * together: its index is a panel's depth, opening pushes onto it and closing cuts off its tail.
 * Mouse, keys and `update` open submenus through the same `pointerenter` handler. An instance
 * serves one menu, since `close` settles the promise for good.
 */
import type { MenuRow } from '../../wire/window-helper.ts'
import { button, element, styleSheet } from '../element.ts'
import css from './menu.css?inline'

const margin = 4

type Entry = Exclude<MenuRow, 'separator'>

/**
 * A menu in the page. It is a modal dialog, so that it stands over the page's own, and it lies in a shadow tree, so
 * that the page's styles and queries pass it by.
 */
export class PopupMenu {
  private readonly choice = Promise.withResolvers<number | null>()
  readonly chosen = this.choice.promise
  private readonly host = element('div')
  private readonly layer = element('dialog')
  /** The menu, then each open submenu with the button that opened it. */
  private readonly levels: { panel: HTMLElement; opener?: HTMLButtonElement }[] = []

  constructor(
    rows: MenuRow[],
    private readonly x: number,
    private readonly y: number,
  ) {
    // The mode must be open: `focusedButton` reads `host.shadowRoot`, which is null for a closed
    // tree.
    const shadow = this.host.attachShadow({ mode: 'open' })
    shadow.adoptedStyleSheets = [styleSheet(css)]
    shadow.append(this.layer)
    document.documentElement.append(this.host)
    this.layer.showModal()
    this.layer.onclose = () => this.close()
    this.layer.onpointerdown = event => event.target === this.layer && this.close()
    this.openLevel(rows, x, x, y).focus()
  }

  /** Keeps the open submenus and the focus where their entries are still there. */
  update(rows: MenuRow[]): void {
    const openers = this.levels.flatMap(({ opener }) => opener?.value ?? [])
    const focused = this.focusedButton()?.value
    this.closeLevelsFrom(0)
    this.openLevel(rows, this.x, this.x, this.y).focus()
    // Openers run from the outermost inwards, so each replayed `pointerenter` builds the panel
    // that holds the next one. An id that has gone is skipped.
    for (const id of openers) this.buttonOf(id)?.dispatchEvent(new Event('pointerenter'))
    if (focused) this.buttonOf(focused)?.focus()
  }

  close(id: number | null = null): void {
    // The dialog's `close` event follows and calls this again with null, but the promise keeps its
    // first value.
    this.layer.close()
    this.host.remove()
    this.choice.resolve(id)
  }

  /** Enter and the space bar need nothing: they press the focused button. */
  pressKey(event: KeyboardEvent): void {
    if (event.key === 'Enter' || event.key === ' ') return
    event.preventDefault()
    const focused = this.focusedButton()
    // This is -1 while the panel itself has the focus, as right after opening; up and down then
    // act on the first panel.
    const depth = this.levels.findIndex(({ panel }) => panel === focused?.parentElement)
    if (event.key === 'Escape') this.close()
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') this.step(Math.max(depth, 0), event.key === 'ArrowUp')
    if (event.key === 'ArrowRight' && focused?.ariaHasPopup) {
      focused.dispatchEvent(new Event('pointerenter'))
      this.step(depth + 1, false)
    }
    if (event.key === 'ArrowLeft' && depth > 0) {
      // The focus moves first, since removing the panel would drop a focus that lies in it.
      this.levels[depth]?.opener?.focus()
      this.closeLevelsFrom(depth)
    }
  }

  /** The panel begins at `left`, or ends at `otherwiseRight` when there is no room. */
  private openLevel(rows: MenuRow[], left: number, otherwiseRight: number, top: number, opener?: HTMLButtonElement) {
    const depth = this.levels.length
    const items = rows.map(row => (row === 'separator' ? element('hr') : this.drawEntry(row, depth)))
    const panel = element('div', { role: 'menu', tabIndex: -1 }, ...items)
    this.layer.append(panel)
    this.levels.push({ panel, opener })
    const fits = left + panel.offsetWidth + margin <= innerWidth
    // In a window 1000 wide, a menu of 200 at 900 would need 1104, so it ends at 900 and begins at
    // 700. A submenu ends at its opener's left edge instead.
    const x = fits ? left : Math.min(otherwiseRight, innerWidth - margin) - panel.offsetWidth
    panel.style.left = `${Math.max(margin, x)}px`
    panel.style.top = `${Math.max(margin, Math.min(top, innerHeight - panel.offsetHeight - margin))}px`
    return panel
  }

  private drawEntry({ id, label, enabled, submenu }: Entry, depth: number): HTMLButtonElement {
    const highlight = () => {
      this.closeLevelsFrom(depth + 1)
      item.focus()
      if (!submenu || !enabled) return
      const { left, right, top } = item.getBoundingClientRect()
      item.ariaExpanded = 'true'
      this.openLevel(submenu, right, left, top - margin, item)
    }
    const item = button(label, submenu ? highlight : () => this.close(id), {
      role: 'menuitem',
      value: String(id),
      disabled: !enabled,
      ariaHasPopup: submenu ? 'menu' : null,
      onpointerenter: highlight,
    })
    return item
  }

  private closeLevelsFrom(depth: number): void {
    for (const { panel, opener } of this.levels.splice(depth)) {
      panel.remove()
      if (opener) opener.ariaExpanded = 'false'
    }
  }

  private step(depth: number, backwards: boolean): void {
    const buttons = [...(this.levels[depth]?.panel.querySelectorAll<HTMLButtonElement>('button:enabled') ?? [])]
    if (backwards) buttons.reverse()
    const focused = this.focusedButton()
    // A focused button of another panel gives -1 + 1 = 0, the first entry, as when a submenu has
    // just opened. Backwards from the first of three, the reversed index 2 becomes 3 and wraps to
    // 0, the last entry.
    const next = focused ? buttons.indexOf(focused) + 1 : 0
    buttons[next % buttons.length]?.focus()
  }

  private focusedButton(): HTMLButtonElement | undefined {
    const focused = this.host.shadowRoot?.activeElement
    return focused instanceof HTMLButtonElement ? focused : undefined
  }

  private buttonOf(id: string): HTMLButtonElement | null {
    return this.layer.querySelector(`button[value="${id}"]`)
  }
}
