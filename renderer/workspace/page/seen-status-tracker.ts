import { withStaleStatus } from '../../../common/workbench/index.ts'
import { useStore, useTaskStatusFreshness, useTrackedSessionShortcut } from '../../base/index.ts'
import { selectSession } from '../workbench/selectors.ts'
import type { WorkbenchState } from '../workbench/workbench-store.ts'
import { isConversationVisible } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** Tells the collapsed rail which outdated status the user has looked at. A component, so that it redraws nothing. */
export function SeenStatusTracker({ page }: { page: WorkspaceStore }) {
  const { stale } = useTaskStatusFreshness(page.accountRevision)
  const visible = useStore(page, isConversationVisible)
  const session = useStore(page.workbench, selectLoadedSession)
  const viewed = session && {
    target: { sessionId: session.id, projectId: session.projectId },
    session: stale ? withStaleStatus(session) : session,
  }
  useTrackedSessionShortcut(page.accountRevision, visible ? viewed : undefined)
  return null
}

/** The open session, once its conversation shows the turn that its status speaks of. */
function selectLoadedSession(workbench: WorkbenchState) {
  const { state, sessionLoadError } = workbench.view ?? {}
  if (!state || sessionLoadError) return undefined
  const session = selectSession(workbench)
  const turnId = session?.statusInfo?.turnId
  return !turnId || turnId === state.turnId ? session : undefined
}
