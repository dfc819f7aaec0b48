import { pathToFileURL } from 'node:url'
import { words } from '../../wire/words.ts'
import type { NotificationRequest } from '../operating-system.ts'
import type { Bus } from './dbus/bus.ts'
import { Variant } from './dbus/types.ts'

const notifier = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
const clickAction = 'default'
const replacesNone = 0
const usualDuration = -1

/** Notifications through the desktop's own service. Chromium would send them under its own name and logo. */
export class BusNotifications {
  private readonly shown = new Map<unknown, NotificationRequest>()
  private readonly listening: Promise<unknown>

  constructor(private readonly bus: Bus) {
    this.listening = Promise.all([
      bus.listen(notifier, 'ActionInvoked', ([id, action]) => action === clickAction && this.shown.get(id)?.clicked()),
      bus.listen(notifier, 'NotificationClosed', ([id]) => this.end(id)),
      // The next service gives the same ids to other programs' notifications.
      bus.watchService(notifier.service, () => {
        for (const id of this.shown.keys()) this.end(id)
      }),
    ])
  }

  /** Returns the function that withdraws it. Rejects where there is no such service. */
  async show(request: NotificationRequest): Promise<() => void> {
    await this.listening
    const [capabilities] = await this.bus.call(notifier, 'GetCapabilities')
    const body = notifyArguments(request, Array.isArray(capabilities) ? capabilities : [])
    const [id] = await this.bus.call(notifier, 'Notify', 'susssasa{sv}i', body)
    this.shown.set(id, request)
    return () => this.shown.get(id) === request && this.withdraw(id)
  }

  /** A notification that outlived this process would lead nowhere. */
  close(): void {
    for (const id of this.shown.keys()) this.withdraw(id)
  }

  private withdraw(id: unknown): void {
    // It fails only when the notification has gone already.
    this.bus.call(notifier, 'CloseNotification', 'u', [id]).catch(() => {})
    this.end(id)
  }

  private end(id: unknown): void {
    const request = this.shown.get(id)
    this.shown.delete(id)
    request?.closed()
  }
}

function notifyArguments(request: NotificationRequest, capabilities: unknown[]): unknown[] {
  const { appName, icon, title, body, silent = false } = request
  // The bus drops a connection that sends a NUL in a text.
  const summary = title.replaceAll('\0', '')
  const text = body.replaceAll('\0', '')
  return [
    appName,
    replacesNone,
    pathToFileURL(icon).href,
    summary,
    capabilities.includes('body-markup') ? escapeMarkup(text) : text,
    capabilities.includes('actions') ? [clickAction, words.view] : [],
    { 'suppress-sound': new Variant('b', silent) },
    usualDuration,
  ]
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
