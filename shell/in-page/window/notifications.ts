import type { WindowHelper } from '../../wire/window-helper.ts'
import { report } from '../report.ts'

export function createNotifications(): Pick<WindowHelper, 'showNotification' | 'closeNotification'> {
  const shown = new Map<number, Notification>()
  return {
    showNotification(id, title, body, silent) {
      const end = (event: 'close' | 'failed') => {
        shown.delete(id)
        report({ kind: 'notification', id, event })
      }
      const notification = new Notification(title, { body, silent })
      notification.onclick = () => report({ kind: 'notification', id, event: 'click' })
      notification.onclose = () => end('close')
      notification.onerror = () => end('failed')
      shown.set(id, notification)
    },
    closeNotification: id => shown.get(id)?.close(),
  }
}
