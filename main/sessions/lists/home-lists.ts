/*
 * Builds what the home page shows of a project: counts over its sessions, and a short list of
 * recent ones. Both join the local rows with threads read page by page through `pagesOf`, which
 * stops with an error once the account changes. The summary reads to the last page because it
 * counts, while the recent list stops as soon as further pages can't add to it. Hidden and
 * archived sessions are left out of both.
 */
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import { type HomeProjectSummary, isDraftSessionId, type SessionRow } from '../../../common/workbench/index.ts'
import { readThreadArchiveStates } from '../../agent/index.ts'
import { threadPages } from '../catalog/listings.ts'
import type { SessionContext } from '../session-context.ts'
import { type DesktopState, isHiddenThread } from '../state/desktop-state.ts'
import { sessionAttention, waitingAttention } from '../status/attention.ts'
import { projectSession } from '../status/project-session.ts'
import { mergeRows, threadRow } from './thread-row.ts'

/**
 * Applies to pinned and other sessions separately, so up to six rows are shown.
 */
const recentCount = 3

export async function projectSummary(
  context: SessionContext,
  projectId: string,
  revision: number,
): Promise<HomeProjectSummary> {
  const { data } = context
  // A draft that was opened but left blank isn't counted as a session.
  const locals = localRows(data, projectId).filter(({ id, draft }) => !draft || isWorthCounting(data, id))
  // Keyed by id, so a session that is both local and in a page counts once.
  const rows = new Map(locals.map(row => [row.id, row]))
  for await (const threads of pagesOf(context, projectId, revision, '项目会话分页异常，请重试。')) {
    for (const thread of threads.filter(({ parentThreadId }) => !parentThreadId)) {
      // The later time wins: a local row at 200 and a thread at 150 give 200.
      const updatedAt = Math.max(thread.updatedAt, rows.get(thread.id)?.updatedAt ?? 0)
      rows.set(thread.id, { ...threadRow(data, thread, false), updatedAt })
    }
  }
  const statuses = [...rows.values()].map(row => projectSession(context, row).status)
  const count = (...wanted: string[]) => statuses.filter(status => wanted.includes(status)).length
  // Without rows the latest time stays 0, which is returned as `null`.
  return {
    sessionCount: rows.size,
    lastActivityAt: [...rows.values()].reduce((latest, row) => Math.max(latest, row.updatedAt), 0) || null,
    runningCount: count('running', 'starting', 'stopping', 'children_running'),
    waitingCount: count('waiting_input'),
    failedCount: count('failed'),
  }
}

/** The newest pinned sessions, then the newest others. */
export async function recentSessions(context: SessionContext, projectId: string): Promise<SessionRow[]> {
  const { data } = context
  const rows: SessionRow[] = []
  const revision = context.dependencies.accountRevision()
  // The number of pinned sessions is needed beforehand, or the loop couldn't tell whether an older
  // page still holds one.
  const pinnedTotal = await countPinned(context, projectId)
  for await (const threads of pagesOf(context, projectId, revision, '历史任务分页异常，请重试。')) {
    rows.push(...threads.map(thread => threadRow(data, thread, false)))
    const pinnedCount = rows.filter(({ id }) => data.pins[id]).length
    // Both groups must be full. With 50 rows of which 1 is pinned, the 49 others are enough, but
    // if 2 are pinned in total, 1 is below min(3, 2) and the next page is read.
    if (rows.length - pinnedCount >= recentCount && pinnedCount >= Math.min(recentCount, pinnedTotal)) break
  }
  // Drafts appear only when pinned; other local rows are merged with the threads.
  const locals = localRows(data, projectId).filter(({ id, draft }) => !draft || data.pins[id])
  const all = mergeRows([...locals, ...rows])
  return [true, false]
    .flatMap(pinned => all.filter(({ id }) => Boolean(data.pins[id]) === pinned).slice(0, recentCount))
    .map(row => recentRow(context, row))
}

async function* pagesOf(context: SessionContext, projectId: string, revision: number, repeatedCursorText: string) {
  // The fence guards the requests for pages, and the revision is checked again for each page
  // before its rows are made.
  const fence = context.fence('SESSION_CHANGED', '账号已变更。')
  const query = { projectId, archived: false, limit: 50, sortKey: 'updated_at' } as const
  const belongs = (thread: RuntimeThread) =>
    thread.projectId === projectId && !thread.archived && !isHiddenThread(context.data, thread)
  for await (const threads of threadPages(context, query, { guard: work => fence.after(work), repeatedCursorText })) {
    await context.checkHomeRevision(revision)
    // Threads are filtered first, so no activity is looked up for one that won't be shown. A page
    // may therefore yield fewer rows than its limit, even none.
    yield await context.activity.rows(threads.filter(belongs))
  }
}

function localRows(data: DesktopState, projectId: string): SessionRow[] {
  return data.locals.filter(row => row.projectId === projectId && !row.archived && !isHiddenThread(data, row))
}

function isWorthCounting(data: DesktopState, id: string): boolean {
  const lists = [data.topicFiles?.[id]?.paths, data.drafts[id]?.attachments, data.composers[id]?.items]
  // A pin, text that isn't blank, a topic file, an attachment or a queued item is enough.
  return Boolean(data.pins[id] || data.drafts[id]?.text.trim()) || lists.some(list => list?.length)
}

/** Without those that are elsewhere or archived, which would be looked for to the end of the project's history. */
async function countPinned(context: SessionContext, projectId: string): Promise<number> {
  const { data, home } = context
  // Drafts have no thread in the pages, so counting them would keep `recentSessions` reading for a
  // row that can't come.
  const ids = Object.keys(data.pins).filter(
    id => data.pins[id] && !isDraftSessionId(id) && !isHiddenThread(data, { id }),
  )
  const places = await context.fence().after(readThreadArchiveStates(home, ids))
  return ids.filter(id => {
    const place = places.get(id)
    // A session whose place isn't known is counted, at the cost of reading further, so that a
    // pinned one isn't cut off.
    return !place || (!place.archived && place.projectId === projectId)
  }).length
}

function recentRow(context: SessionContext, row: SessionRow): SessionRow {
  const attention = sessionAttention(context, row.id)
  // The most telling source wins: a wait for the user, then the live connection, then the stored
  // attention, and last the row's own status.
  const status = waitingAttention(context, row.id)
    ? 'waiting_input'
    : (context.runtimes.get(row.id)?.state.status ?? context.data.attention[row.id]?.kind ?? row.status)
  return { ...row, preview: '', pinned: context.data.pins[row.id] === true, attentionId: attention?.id, status }
}
