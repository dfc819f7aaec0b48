import { useEffect } from 'react'
import { useSessionShortcuts } from '../../base/index.ts'
import { selectSession } from '../workbench/selectors.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** A new session gets another id with its first message. If it was pinned to the collapsed rail, it stays so. */
export function usePinOfNewSession({ accountRevision, workbench }: WorkspaceStore): void {
  const shortcuts = useSessionShortcuts(accountRevision)
  useEffect(
    () =>
      workbench.notices.on('renamed', formerId => {
        const { sessionId: id, projectId } = workbench.state.view ?? {}
        const name = selectSession(workbench.state)?.name
        if (id && projectId) shortcuts.movePin({ sessionId: formerId, projectId }, { id, name })
      }),
    [shortcuts, workbench],
  )
}
