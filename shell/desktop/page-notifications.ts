/*
 * Numbers each notification, asks the page to show it, and turns the page's reports with that
 * number into events for the caller. A notification's listeners stay until it closes or fails, or
 * until the document goes, which counts as closing.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import type { NotificationEvents, NotificationOptions, Notifications, ShownNotification } from '../interface/desktop.ts'
import type { WindowSlot } from '../window/window-slot.ts'

/** The system's notifications, shown by the main window's page. They end with its document. */
export class PageNotifications implements Notifications {
  private lastId = 0

  constructor(private readonly slot: WindowSlot) {}

  isSupported(): boolean {
    return this.slot.window?.page !== undefined
  }

  show(options: NotificationOptions): ShownNotification {
    const id = ++this.lastId
    const events = new Emitter<NotificationEvents>()
    // A missing page also arrives here as a rejection, and so only after `show` has returned and
    // the caller could subscribe.
    this.showInPage(id, options, events).catch(() => events.emit('failed'))
    const close = async () => this.slot.livePage().helper.call('closeNotification', id)
    // Without a page there is nothing left to close.
    return { events, close: () => void close().catch(() => {}) }
  }

  private async showInPage(id: number, options: NotificationOptions, events: Emitter<NotificationEvents>) {
    const { helper } = this.slot.livePage()
    let clicked = false
    const end = (event: 'close' | 'failed') => {
      for (const unsubscribe of subscriptions) unsubscribe()
      events.emit(event)
    }
    // In place before the page is asked, so that no early report is lost.
    const subscriptions = [
      this.slot.events.on('document-gone', () => end('close')),
      helper.events.on('report', report => {
        if (report.kind !== 'notification' || report.id !== id) return
        // All but a click is final: it removes the listeners and is passed on under its own name.
        if (report.event !== 'click') return end(report.event)
        // Further clicks on the same notification are swallowed.
        if (!clicked) events.emit('click')
        clicked = true
      }),
    ]
    await helper
      .call('showNotification', id, options.title, options.body, options.silent ?? false)
      .catch(() => end('failed'))
  }
}
