import type { WindowHelper } from '../../wire/window-helper.ts'
import { report } from '../report.ts'

/** Chromium keeps 100 KB of each until it is closed, which nobody can do any more where it has shown them itself. */
const maxShown = 50

export function createNotifications(): Pick<WindowHelper, 'showNotification' | 'closeNotification'> {
  const shown = new Map<number, Promise<Notification>>()
  const close = (id: number) => void shown.get(id)?.then(notification => notification.close())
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
      const [oldest] = shown.keys()
      if (oldest === undefined || shown.size <= maxShown) return
      close(oldest)
      shown.delete(oldest)
    },
    closeNotification: close,
  }
}
