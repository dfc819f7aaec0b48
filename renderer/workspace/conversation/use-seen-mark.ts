/*
 * Reports the session's latest news as seen while the conversation is visible and the window is
 * watched, and separately keeps up the reading presence while there are items to read.
 */
import { useEffect } from 'react'
import { isWindowWatched, onWindowWatchedChange, useReadingPresence, useStore } from '../../base/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectSession } from '../workbench/selectors.ts'
import type { WorkbenchState } from '../workbench/workbench-store.ts'

/** Tells the desktop that the session's news have been seen, and for how long it is read. */
export function useSeenMark(page: WorkspaceStore, visible: boolean): void {
  const { sessionId, newsId, hasItems } = useStore(page.workbench, selectNews)
  useReadingPresence(page.accountRevision, sessionId, visible && hasItems)

  useEffect(() => {
    if (!visible || !newsId) return
    // Run at once and again whenever the window's watched state changes, so news that arrived in
    // an unwatched window is marked when the user returns.
    const mark = () => {
      if (isWindowWatched()) void page.markSeen(sessionId, newsId)
    }
    mark()
    return onWindowWatchedChange(mark)
  }, [page, visible, sessionId, newsId])
}

function selectNews(state: WorkbenchState) {
  const { view } = state
  // A view that is missing or failed to load yields no news id, so nothing is marked as seen.
  const session = view?.state && !view.sessionLoadError ? selectSession(state) : undefined
  return {
    sessionId: view?.sessionId ?? '',
    newsId: session?.attentionId ?? session?.completionId,
    hasItems: Boolean(view?.state?.items.length),
  }
}
