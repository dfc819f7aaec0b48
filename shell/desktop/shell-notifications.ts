/*
 * Offers a notification to the operating system first and falls back to the page when that gives
 * nothing to withdraw it with. Both ways receive the same request, whose callbacks feed the one
 * emitter that the caller holds. Each way yields a function that takes the notification back, and
 * `close` calls it.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import type { NotificationEvents, NotificationOptions, Notifications, ShownNotification } from '../interface/desktop.ts'
import type { NotificationRequest, OperatingSystem } from '../systems/operating-system.ts'
import type { WindowHolder } from '../window/window-holder.ts'

interface ShellNotificationsDependencies {
  appName: string
  icon: string
  system: Pick<OperatingSystem, 'showNotification'>
  holder: WindowHolder
}

/** Shown by the system where the shell can ask it; else by the main window's page, with whose document they end. */
export class ShellNotifications implements Notifications {
  private lastId = 0

  constructor(private readonly dependencies: ShellNotificationsDependencies) {}

  isSupported(): boolean {
    return this.dependencies.holder.window?.page !== undefined
  }

  show(options: NotificationOptions): ShownNotification {
    const { appName, icon } = this.dependencies
    const events = new Emitter<NotificationEvents>()
    let wasClicked = false
    const clicked = () => {
      if (!wasClicked) events.emit('click')
      wasClicked = true
    }
    const failed = () => void events.emit('failed')
    // The options are spread first, so none of them can replace the name, the icon or the
    // callbacks.
    const request = { ...options, appName, icon, clicked, closed: () => void events.emit('close') }
    // After a failure this resolves to `undefined`, and `close` then does nothing. A `close` that
    // comes early waits until the notification has been handed over.
    const showing = this.send(request, failed).catch(failed)
    return { events, close: () => void showing.then(withdraw => withdraw?.()) }
  }

  private async send(request: NotificationRequest, failed: () => void): Promise<() => void> {
    // The fallback serves both a system without `showNotification` and one whose answer is null or
    // undefined. A rejection doesn't lead to it, but is reported as `failed`.
    return (await this.dependencies.system.showNotification?.(request)) ?? this.showInPage(request, failed)
  }

  private showInPage(request: NotificationRequest, failed: () => void): () => void {
    const { holder } = this.dependencies
    const { helper } = holder.livePage()
    // Counts only what the page shows, and lets a report find its notification among several.
    const id = ++this.lastId
    // The listeners go before the caller is told, so a report that comes later is ignored.
    const end = (tell: () => void) => {
      for (const unsubscribe of subscriptions) unsubscribe()
      tell()
    }
    const subscriptions = [
      holder.events.on('document-gone', () => end(request.closed)),
      helper.events.on('report', report => {
        if (report.kind !== 'notification' || report.id !== id) return
        if (report.event === 'click') request.clicked()
        else end(report.event === 'close' ? request.closed : failed)
      }),
    ]
    helper.call('showNotification', id, request.title, request.body, request.silent ?? false).catch(() => end(failed))
    // Without its document there is nothing left to close.
    return () => void helper.call('closeNotification', id).catch(() => {})
  }
}
