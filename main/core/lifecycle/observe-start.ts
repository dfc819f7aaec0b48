/*
 * Starts the unclean-exit marker, hands its finish to the ordered shutdown, and records the start
 * of the application. If the marker tells of a crash, that event is recorded first.
 */
import { join } from 'node:path'
import type { DesktopCore } from '../desktop-core.ts'
import { recordObservation } from '../observations.ts'
import { UncleanExitMarker } from './unclean-exit-marker.ts'

export async function observeStart({ paths, shutdown }: Pick<DesktopCore, 'paths' | 'shutdown'>): Promise<void> {
  const marker = new UncleanExitMarker(join(paths.userData, 'observability'))
  // The marker serves statistics only, so its failures hold up neither the start nor the end.
  const followsCrash = marker.start().catch(() => false)
  // Registered before the marker's start is awaited, so an early quit finds the step too. It waits
  // for that start, so finish never overtakes it.
  shutdown.add('unclean-exit-marker', () => followsCrash.then(() => marker.finish()).catch(() => {}))

  if (await followsCrash) {
    recordObservation({
      event_name: 'app.unclean_exit_detected',
      level: 'error',
      result: 'failed',
      error_code: 'APP_UNCLEAN_EXIT',
    })
  }
  recordObservation({ event_name: 'app.start', result: 'success' })
}
