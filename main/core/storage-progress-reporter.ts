import type { LocalStorageProgress } from '../../common/local-storage-progress.ts'
import type { DesktopCore } from './desktop-core.ts'

const pushIntervalMs = 100

/** The reporter keeps every report for the snapshot, and spares the window the mere counting. */
export function createStorageProgressReporter({ state, push, clock }: Pick<DesktopCore, 'state' | 'push' | 'clock'>) {
  let pushedAt = Number.NEGATIVE_INFINITY

  return (progress: LocalStorageProgress): void => {
    const { phase, group } = state.localStorageProgress
    const isNews = progress.phase !== phase || progress.group !== group || progress.completed === progress.total
    state.localStorageProgress = progress
    // The distance either way, since the clock may have been set back.
    if (!isNews && Math.abs(clock.now() - pushedAt) < pushIntervalMs) return
    pushedAt = clock.now()
    push('vrd:local-storage-progress', progress)
  }
}
