/*
 * Serves one page of a project's sessions for the sidebar, optionally narrowed by a search. The
 * paging object holds the rows between requests and calls back for more: first for the head, which
 * is drafts and pinned threads, then for runtime pages as needed. Both sources go through the same
 * filter. The home revision is checked before, between and after these reads, so that a page isn't
 * put together across a change.
 */
import { invalidInput } from '../../../common/errors/index.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import type { SessionRow, SidebarPage, WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { isIntegerBetween, isTextBetween } from '../../../lib/pure/records.ts'
import { matchesOnlyInternalControl, readThreadCatalog } from '../../agent/index.ts'
import { findThread, listThreads } from '../catalog/listings.ts'
import type { SessionContext } from '../session-context.ts'
import { isHiddenThread } from '../state/desktop-state.ts'
import { projectSession } from '../status/project-session.ts'
import { threadRow } from './thread-row.ts'

type Request = WorkbenchRequestOf<'sidebarSessions'>
type Scope = Pick<SidebarPage, 'projectId' | 'archived' | 'search'>

export async function sidebarSessions(context: SessionContext, request: Request): Promise<SidebarPage> {
  const { revision, projectId, archived, cursor, limit = 5 } = request
  await context.checkHomeRevision(revision)
  // The shape is checked before `search` is trimmed below, since a value of another type would
  // fail there with a different error.
  if (!context.findProject(projectId) || !isWellFormed(request)) throw invalidInput('项目会话查询无效。')
  // Rows are compared in lower case, so the term must be too. A term of blanks becomes empty and
  // means no search.
  const scope = { projectId, archived, search: request.search?.trim().toLowerCase() ?? '' }
  const fence = context.fence('ACCOUNT_CHANGED', '账号已变更。')

  // The owner is part of the scope, so a cursor made under one account is refused under another.
  const page = await context.sidebarPages.read({
    scope: JSON.stringify([context.owner, scope]),
    limit,
    cursor,
    // Runs only when a new set is made; a request with a cursor reuses the stored rows.
    readHead: () => headRows(context, scope),
    // This cursor is the runtime's own and hides the one from the request, which points into the
    // stored rows.
    async readPage(cursor) {
      const query = { projectId, archived, limit: 50, cursor, searchTerm: scope.search || undefined }
      const { data, nextCursor } = await fence.after(listThreads(context, { ...query, sortKey: 'updated_at' }))
      await context.checkHomeRevision(revision)
      // Filtering may leave few or none of the 50 threads. The paging then asks for the next page,
      // until it has more rows than it must show or the runtime has no more.
      return { rows: await rowsOf(context, data, scope), nextCursor }
    },
  })
  await context.checkHomeRevision(revision)
  return { ...scope, ...page, sessions: page.sessions.map(row => projectSession(context, row)) }
}

/**
 * The defaults only let absent fields pass. The limit of 1 here isn't the one used for reading,
 * which is 5.
 */
function isWellFormed({ archived, search = '', cursor = '', limit = 1 }: Request): boolean {
  const areTexts = isTextBetween(search, 0, 200) && isTextBetween(cursor, 0, 200)
  return typeof archived === 'boolean' && areTexts && isIntegerBetween(limit, 1, 100)
}

/**
 * Pinned threads must be known from the start, as they sort first however old they are. Otherwise
 * one could turn up only on a late runtime page.
 */
async function headRows(context: SessionContext, scope: Scope): Promise<SessionRow[]> {
  const { data, home } = context
  const drafts = data.locals.filter(row => row.draft && passes(context, row, scope))
  const pinnedIds = Object.keys(data.pins).filter(id => data.pins[id])
  const pinned = await context.fence().after(readThreadCatalog(home, pinnedIds))
  const threads: RuntimeThread[] = []
  for (const { id, projectId, archived } of pinned?.values() ?? []) {
    // The catalog's project and state are compared first, so that threads of other scopes cost no
    // request.
    const thread = projectId === scope.projectId && archived === scope.archived && (await findThread(context, id))
    if (thread) threads.push(thread)
  }
  return [...drafts.map(row => projectSession(context, row)), ...(await rowsOf(context, threads, scope))]
}

async function rowsOf(context: SessionContext, threads: RuntimeThread[], scope: Scope): Promise<SessionRow[]> {
  const { data } = context
  const shown = threads.filter(thread => !thread.parentThreadId && !isHiddenThread(data, thread))
  // The activity time is set before the rows are made, because `threadRow` copies `updatedAt` and
  // the display order depends on it.
  return (await context.activity.rows(shown))
    .map(thread => ({ ...threadRow(data, thread, scope.archived), pinned: data.pins[thread.id] === true }))
    .filter(row => passes(context, row, scope))
}

/**
 * Applied to runtime results too, since the search here covers name and preview as shown, which
 * may differ from what the runtime matched.
 */
function passes({ data }: SessionContext, row: SessionRow, { projectId, archived, search }: Scope): boolean {
  if (row.projectId !== projectId || row.archived !== archived || isHiddenThread(data, row)) return false
  if (!search) return true
  const isFound = `${row.name} ${row.preview}`.toLowerCase().includes(search)
  return isFound && !matchesOnlyInternalControl(data.userMessages[row.id], search, row.name)
}
