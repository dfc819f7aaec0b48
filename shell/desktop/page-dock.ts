import type { Dock } from '../interface/desktop.ts'
import type { WindowHolder } from '../window/window-holder.ts'

/** The icon belongs to Chromium, which lets a page put a number on it and nothing else. */
export class PageDock implements Dock {
  private count = 0

  constructor(
    private readonly holder: WindowHolder,
    private readonly hasBadge: boolean,
  ) {
    holder.events.on('dom-ready', () => this.count > 0 && this.draw())
  }

  setBadge(text: string): boolean {
    if (!this.hasBadge) return false
    // The system writes the plus itself, for a number above its limit.
    this.count = (Number.parseInt(text, 10) || 0) + (text.endsWith('+') ? 1 : 0)
    this.draw()
    return true
  }

  setOverlay = () => false
  setMenu = () => false

  private draw(): void {
    // Without a document, the next one draws it.
    this.holder.window?.page?.helper.call('setBadge', this.count).catch(() => {})
  }
}
