import type { Chromium } from '../chromium/chromium.ts'
import type { Bounds, Size } from '../interface/geometry.ts'
import type { Addresses } from '../pages/addresses.ts'
import { dialogPath } from '../pages/own-pages.ts'
import type { OperatingSystem } from '../systems/operating-system.ts'
import { placeOnScreen } from '../window/placement.ts'
import type { WindowHolder } from '../window/window-holder.ts'
import { DialogStack } from './dialog-stack.ts'
import { DialogWindow } from './dialog-window.ts'

interface DialogHostDependencies {
  chromium: Chromium
  addresses: Addresses
  system: OperatingSystem
  holder: WindowHolder
}

/** Puts dialogs over the main window, which takes no input while any of them stands. */
export class DialogHost {
  private readonly stack: DialogStack
  private standing = 0

  constructor(private readonly dependencies: DialogHostDependencies) {
    this.stack = new DialogStack(dependencies.holder)
  }

  async modal<T>(work: () => Promise<T>): Promise<T> {
    if (this.standing++ === 0) this.dependencies.holder.blockInput(true)
    try {
      return await work()
    } finally {
      if (--this.standing === 0) this.dependencies.holder.blockInput(false)
    }
  }

  /** Returns nothing when the window closes before `talk` is done: by the user, by the signal or with Chromium. */
  inWindow<T>(size: Size, talk: (dialog: DialogWindow) => Promise<T>, signal?: AbortSignal): Promise<T | undefined> {
    return this.modal(async () => {
      if (signal?.aborted) return undefined
      const { dialog, place } = await this.open(size)
      const close = () => dialog.close()
      signal?.addEventListener('abort', close)
      if (signal?.aborted) close()
      try {
        await dialog.loaded
        // Chromium opens a window maximised when the application's last one was.
        if ((await dialog.frame.read()).state !== 'normal') await dialog.shrinkTo(place)
        return await talk(dialog)
      } catch {
        // Each way in which a window goes fails its open calls with another text. All of them mean "cancelled".
        return undefined
      } finally {
        signal?.removeEventListener('abort', close)
        close()
      }
    })
  }

  private async open(size: Size): Promise<{ dialog: DialogWindow; place: Bounds }> {
    const { chromium, addresses, system } = this.dependencies
    const browser = await chromium.browser()
    const place = (await this.placeOverWindow(size)) ?? (await placeOnScreen(browser, size))
    const session = await browser.targets.openWindow(addresses.origin + dialogPath, place)
    const dialog = new DialogWindow(browser, session, system)
    this.stack.add(dialog.frame)
    session.events.on('ended', () => this.stack.remove(dialog.frame))
    return { dialog, place }
  }

  private async placeOverWindow(size: Size): Promise<Bounds | undefined> {
    const parent = await this.dependencies.holder.window?.page?.frame.read().catch(() => undefined)
    if (!parent) return undefined
    const { x, y, width, height } = parent.bounds
    return { ...size, x: Math.round(x + (width - size.width) / 2), y: Math.round(y + (height - size.height) / 3) }
  }
}
