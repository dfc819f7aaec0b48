/*
 * Fills the context's session list for the selected project and can select the session in it if
 * there is just one. A read takes a page of threads, reconciles the catalog, orders by last
 * activity, and only then replaces the shared list, cursor and directory entries. Selection relies
 * on that finished list, so it belongs after a read.
 */
import { matchesOnlyInternalControl } from '../../agent/index.ts'
import { listThreads } from '../catalog/listings.ts'
import { reconcileSessionCatalog } from '../catalog/reconcile.ts'
import type { SessionContext } from '../session-context.ts'
import { isHiddenThread, setDirectoryEntry } from '../state/desktop-state.ts'
import { mergeRows, threadRow } from './thread-row.ts'

/** Reads the selected project's sessions anew, or with a cursor their next page. */
export async function listSessions(context: SessionContext, cursor?: string): Promise<void> {
  // These are taken before the first await, to be compared with the context afterwards: a page for
  // an older selection or search must not overwrite the newer list.
  const { data, archived, search } = context
  const { projectId } = data
  const query = { projectId, archived, limit: 50, cursor, searchTerm: search || undefined }
  const page = await listThreads(context, { ...query, sortKey: 'updated_at' })
  await reconcileSessionCatalog(context)
  const threads = await context.activity.rows(page.data.filter(thread => !isHiddenThread(data, thread)))
  // The browser selects its session without waiting in the queue, and lists the sessions there itself.
  if (data.projectId !== projectId || context.archived !== archived || context.search !== search) return

  // While searching, a thread is dropped if the term matches nothing but internal control
  // messages.
  const rows = threads
    .map(thread => threadRow(data, thread, archived))
    .filter(({ id, name }) => !search || !matchesOnlyInternalControl(data.userMessages[id], search, name))
  const locals = data.locals.filter(row => row.projectId === projectId && row.archived === archived)
  // Later rows win: a thread on the new page replaces its older row, and both replace a local row.
  // Without a cursor the old list is dropped.
  context.sessions = mergeRows([...locals, ...(cursor ? context.sessions : []), ...rows])
  context.nextCursor = page.nextCursor ?? null
  for (const { id, name, projectId, archived } of context.sessions) {
    setDirectoryEntry(data, id, { name, projectId, projectName: context.projectName(projectId), archived })
  }
}

/** Returns whether it did. The caller opens the session and saves. */
export function selectOnlySession(context: SessionContext): boolean {
  const { data, sessions, archived, search, nextCursor } = context
  const [only, second] = sessions
  // An open session, a search, the archive or a further page each rule out that a single row means
  // a single session.
  if (data.sessionId || data.emptyProjectId === data.projectId || archived || search || nextCursor) return false
  if (!only || second || only.archived || only.projectId !== data.projectId) return false
  if (!context.findActiveProject(data.projectId)) return false
  data.sessionId = only.id
  return true
}
