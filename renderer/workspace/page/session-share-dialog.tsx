/*
 * Shows the share dialog while the page has something to share. The effect works only through its
 * cleanup: a change of session, or unmounting, clears what is shared, so the dialog doesn't
 * outlast its session.
 */
import { useEffect } from 'react'
import { useShareViews, useStore } from '../../base/index.ts'
import { selectSessionId } from '../workbench/selectors.ts'
import type { WorkspaceStore } from './workspace-store.ts'

export function SessionShareDialog({ page }: { page: WorkspaceStore }) {
  const { ShareDialog } = useShareViews()
  const sharing = useStore(page, state => state.sharing)
  const sessionId = useStore(page.workbench, selectSessionId)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it closes when its session is left.
  useEffect(() => () => page.share(undefined), [page, sessionId])
  return sharing ? <ShareDialog {...sharing} onClose={() => page.share(undefined)} /> : null
}
