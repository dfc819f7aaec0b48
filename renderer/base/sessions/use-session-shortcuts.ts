/*
 * Gives views the shortcuts store kept for the current account revision, and records an outdated
 * session status as seen while the window is watched. The tracking hook gets its store through
 * `useSessionShortcuts`, so using it also starts observing.
 */
import { useEffect } from 'react'
import { normalizeSessionStatusInfo, type SessionRow } from '../../../common/workbench/index.ts'
import { isWindowWatched, onWindowWatchedChange } from '../reading/index.ts'
import { perRevision, useStore } from '../store/index.ts'
import { type ShortcutTarget, sessionShortcutKey, sessionStatusSignature } from './session-shortcuts.ts'
import { SessionShortcutsStore } from './session-shortcuts-store.ts'

export const sessionShortcutsOf = perRevision(revision => new SessionShortcutsStore(window.desktop, revision))

export function useSessionShortcuts(revision: number): SessionShortcutsStore {
  const store = sessionShortcutsOf(revision)
  useEffect(() => store.observe(), [store])
  return store
}

/** An outdated status that the user has looked at is no longer offered in the collapsed rail. */
export function useTrackedSessionShortcut(
  revision: number,
  viewed: { target: ShortcutTarget; session: SessionRow } | undefined,
): void {
  const store = useSessionShortcuts(revision)
  const loaded = useStore(store, state => state.loaded)
  const isStale = viewed && normalizeSessionStatusInfo(viewed.session).freshness === 'stale'
  // Key and signature are strings, so the effect below runs again only when target or status
  // differ, not whenever a new `viewed` object is passed.
  const key = isStale && sessionShortcutKey(viewed.target)
  const signature = isStale && sessionStatusSignature(viewed.session)

  useEffect(() => {
    if (!loaded || !key || !signature) return
    const markSeen = () => isWindowWatched() && store.seen(key, signature)
    // The window may be watched already, and then no change would report it.
    markSeen()
    return onWindowWatchedChange(markSeen)
  }, [store, loaded, key, signature])
}
