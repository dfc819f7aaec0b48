import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { endAll, onWindowEvent, type ViewTimers } from '../../base/index.ts'

const mergeMs = 800

/** Hears whatever may have put a list of projects or sessions out of date. */
export function onChangeNotice(desktop: DesktopApi, listener: () => void): Unsubscribe {
  return endAll(
    desktop.onWorkbench(listener),
    desktop.onConnectionResume(listener),
    onWindowEvent('focus', listener),
    onWindowEvent('online', listener),
  )
}

/** Returns the function that asks for `refresh`. It runs once for a burst, timed from the burst's beginning. */
export function mergedRefresh(timers: ViewTimers, refresh: () => void): () => void {
  let isDue = false
  return () => {
    if (isDue) return
    isDue = true
    timers.after(mergeMs, () => {
      isDue = false
      refresh()
    })
  }
}
