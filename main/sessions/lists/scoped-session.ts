/*
 * Looks a session up by id and hands it out only if its project and archive state match what the
 * caller expects. A local draft is tried first, then the runtime's thread together with its stored
 * archive state. A mismatch throws, so callers needn't compare the row again.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { SessionRow } from '../../../common/workbench/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { readThreadArchiveStates } from '../../agent/index.ts'
import { catalogContainsThread, findThread } from '../catalog/listings.ts'
import type { SessionContext } from '../session-context.ts'
import { findDraftSession, isHiddenThread } from '../state/desktop-state.ts'
import { threadRow } from './thread-row.ts'

/** Returns a session that really is in that project and, when `archived` is given, in that state. */
export async function scopedSession(
  context: SessionContext,
  sessionId: string,
  projectId: string | null,
  archived?: boolean,
): Promise<SessionRow> {
  if (!isTextBetween(sessionId, 0, 200) || !context.findProject(projectId)) {
    throw new DesktopError('INVALID_THREAD', '项目或会话不存在。')
  }
  const row = findDraftSession(context.data, sessionId) ?? (await findThreadRow(context, sessionId, archived))
  // Without `archived` the row is compared with itself, so either state passes.
  if (!row || row.projectId !== projectId || row.archived !== (archived ?? row.archived)) {
    throw new DesktopError('INVALID_THREAD', '会话所属项目或归档状态已变化。')
  }
  return row
}

async function findThreadRow(context: SessionContext, id: string, archived?: boolean) {
  const { data, home } = context
  const fence = context.fence()
  const thread = await findThread(context, id)
  if (!thread || thread.parentThreadId || isHiddenThread(data, thread)) return undefined
  const place = (await fence.after(readThreadArchiveStates(home, [id]))).get(id)
  // A stored state wins even over the wanted one, and the caller then refuses the row. With
  // neither, the thread counts as unarchived.
  if (place || archived === undefined) return threadRow(data, thread, place?.archived ?? false)
  // Nothing is stored here, so the listing for the wanted state must contain the thread.
  const isListed = await catalogContainsThread(context, id, thread.projectId, archived)
  return isListed ? threadRow(data, thread, archived) : undefined
}
