/*
 * Subscribes to the desktop's requests and to one window event, and answers them through
 * `navigate`, so that a page with unsaved work can refuse. Data for the target page travels in the
 * route's state or is stored in a callback of the navigation. One returned function ends all the
 * subscriptions.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { DesktopSection } from '../../../common/presence.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { endAll, handOverTask, type Navigation, onWindowEvent, prepareTaskNavigation } from '../../base/index.ts'

const sectionPaths = new Map<DesktopSection, string>([
  ['collaboration', '/collaboration'],
  ['tasks', '/workspace'],
  ['settings', '/settings/configuration'],
  ['updates', '/updates'],
])

/** Turns what the tray, a notification or another page asks for into guarded navigations. */
export function followNavigationRequests(
  desktop: DesktopApi,
  { navigate }: Navigation,
  currentRevision: () => number | undefined,
): Unsubscribe {
  return endAll(
    desktop.onDesktopNavigate(section => {
      // A section without a path here is ignored.
      const path = sectionPaths.get(section)
      if (path) void navigate(path, section === 'tasks' ? { state: { desktopTaskStatus: Date.now() } } : {})
    }),

    desktop.onDesktopConversation(desktopConversation => {
      // A notice can outlive its account: one of revision 9 is dropped while revision 1 is
      // current.
      if (desktopConversation.revision !== currentRevision()) return
      void navigate('/collaboration', { state: { desktopConversation, desktopNonce: Date.now() } })
    }),

    desktop.onBrowserOpenTask((taskId, view = 'web') => {
      void navigate('/workspace', {}, () => handOverTask(taskId, view))
    }),

    desktop.onTaskNavigationPrepare(prepareTaskNavigation),

    onWindowEvent('vrd:add-to-plan', detail => {
      // Stored in the callback, so a refused move leaves no association behind for a later visit.
      void navigate('/plans', {}, () => {
        if (!detail?.association) return
        sessionStorage.setItem('vrd-plan-pending-association', JSON.stringify(detail.association))
      })
    }),
  )
}
