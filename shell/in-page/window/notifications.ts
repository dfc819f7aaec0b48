import type { WindowHelper } from '../../wire/window-helper.ts'
import { report } from '../report.ts'

export function createNotifications(): Pick<WindowHelper, 'showNotification' | 'closeNotification'> {
  const shown = new Map<number, Promise<Notification>>()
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
      // Chromium may miss the closing of one that it hasn't shown yet.
      shown.set(id, new Promise(resolve => notification.addEventListener('show', () => resolve(notification))))
    },
    closeNotification: id => void shown.get(id)?.then(notification => notification.close()),
  }
}
