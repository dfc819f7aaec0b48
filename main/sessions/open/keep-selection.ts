import type { SessionContext } from '../session-context.ts'

export async function keepSelectionOnFailure(context: SessionContext, move: () => Promise<void>): Promise<void> {
  const { data, archived, search, sessions, nextCursor } = context
  const { projectId, sessionId } = data
  try {
    await move()
  } catch (error) {
    data.projectId = projectId
    data.sessionId = sessionId
    // The old account's list must not turn up under the new one.
    if (context.data === data) {
      context.archived = archived
      context.search = search
      context.sessions = sessions
      context.nextCursor = nextCursor
    }
    throw error
  }
}
