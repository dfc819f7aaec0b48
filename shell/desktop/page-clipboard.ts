/*
 * Passes each clipboard call to the helper of the main window's page, which pretends to have the
 * focus for as long as the call runs. The calls go through a queue, so one pretence is over before
 * the next begins.
 */
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import type { Clipboard } from '../interface/desktop.ts'
import type { Point } from '../interface/geometry.ts'
import type { WindowHolder } from '../window/window-holder.ts'
import type { WindowPage } from '../window/window-page.ts'

/** The system's clipboard, reached through the main window's page. */
export class PageClipboard implements Clipboard {
  private readonly queue = new SerialQueue()

  constructor(private readonly holder: WindowHolder) {}

  readText(): Promise<string> {
    return this.asIfFocused(helper => helper.call('readText'))
  }

  writeText(text: string): Promise<void> {
    return this.asIfFocused(helper => helper.call('writeText', text))
  }

  copyImageAt({ x, y }: Point): Promise<boolean> {
    return this.asIfFocused(helper => helper.call('copyImageAt', x, y))
  }

  /** Chromium opens the clipboard only to a page that has the focus. */
  private asIfFocused<T>(work: (helper: WindowPage['helper']) => Promise<T>): Promise<T> {
    return this.queue.run(() => {
      // Looked up when the call's turn comes, since the page may have changed while it waited.
      const page = this.holder.livePage()
      return page.pretendingFocus(() => work(page.helper))
    })
  }
}
