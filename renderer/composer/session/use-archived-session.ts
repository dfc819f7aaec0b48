import { useState } from 'react'
import type { WorkbenchView } from '../../../common/workbench/index.ts'

/** A search may take the open session's row out of the list. What was last known of it holds then. */
export function useArchivedSession(view: Pick<WorkbenchView, 'sessionId' | 'sessions' | 'archived'> | null): boolean {
  const sessionId = view?.sessionId
  const [known, setKnown] = useState({ sessionId, archived: false })
  const listed = view?.sessions.find(({ id }) => id === sessionId)?.archived
  const archived = listed ?? (known.sessionId === sessionId && known.archived)
  if (known.sessionId !== sessionId || known.archived !== archived) setKnown({ sessionId, archived })
  return archived || view?.archived === true
}
