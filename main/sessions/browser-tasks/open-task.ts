/*
 * Brings a task to the front. openBrowserTask selects one that is already connected, while
 * openStatusTask also takes stored tasks: it loads their account if needed, builds a session row
 * with readTask and opens it with openStored. Waits are fenced by account, so that a switch in
 * between does not select one account's task for another.
 */
import type { SessionRow } from '../../../common/workbench/index.ts'
import { catalogContainsThread, findThread } from '../catalog/listings.ts'
import { keepSelectionOnFailure } from '../open/keep-selection.ts'
import { openSelectedSession } from '../open/open-sessions.ts'
import type { SessionContext } from '../session-context.ts'
import { findDraftSession } from '../state/desktop-state.ts'
import { markSessionSeen, sessionAttention } from '../status/attention.ts'
import { taskStatus } from '../status/task-status.ts'
import { OwnerFence } from './owner-fence.ts'
import { type BrowserTask, checkBrowserTask, taskUnavailable } from './task-checks.ts'

/** Selects a session that is open already. */
export async function openBrowserTask(context: SessionContext, task: BrowserTask): Promise<void> {
  const fence = new OwnerFence(context, task.accountKey)
  const { projectId } = await fence.after(checkBrowserTask(context, task))
  // Nothing to select or save, but the task was still checked above.
  if (context.data.sessionId === task.taskId) return
  await keepSelectionOnFailure(context, async () => {
    context.select(projectId, task.taskId)
    await fence.after(context.list())
  })
  await fence.after(context.persist())
  context.events.emit('change')
}

/** Opens any task of the overview, also when its account has yet to be loaded. */
export async function openStatusTask(context: SessionContext, task: BrowserTask): Promise<void> {
  const { accountKey, taskId } = task
  // The list serves as the check: a task that is not in the overview cannot be opened.
  if (!(await taskStatus(context, accountKey)).some(listed => listed.taskId === taskId)) throw taskUnavailable()
  // A connected task of the loaded account needs no loading and takes the shorter way.
  if (context.owner === accountKey && context.runtimes.has(taskId)) return openBrowserTask(context, task)
  await context.queue.run(async () => {
    if (context.isSignedIn(accountKey)) await context.ready()
    // Made after ready(), which may have set the owner that the fence is to hold on to.
    const fence = new OwnerFence(context, accountKey)
    await fence.after(openStored(context, await fence.after(readTask(context, taskId))))
    context.events.emit('change')
  })
}

async function readTask(context: SessionContext, id: string): Promise<SessionRow> {
  const draft = findDraftSession(context.data, id)
  const found = draft ?? (await findThread(context, id))
  // A draft can be archived or its project inactive, and either makes the task unavailable.
  if (!found || draft?.archived || !context.findActiveProject(found.projectId)) throw taskUnavailable()
  const { projectId, name, updatedAt = 0 } = found
  // A draft is not in the catalog yet, so just threads are looked up there, among those not
  // archived.
  if (!draft && !(await catalogContainsThread(context, id, projectId, false))) throw taskUnavailable()
  return { id, projectId, name: name || '未命名任务', preview: '', updatedAt, archived: false, status: 'idle' }
}

async function openStored(context: SessionContext, row: SessionRow): Promise<void> {
  await keepSelectionOnFailure(context, async () => {
    // The project is selected without a session first, so that its list is loaded before the task
    // is chosen.
    context.select(row.projectId, null)
    await context.list()
  })
  // The loaded list may lack this task, and opening needs its row.
  if (!context.sessions.some(({ id }) => id === row.id)) context.sessions.push(row)
  // Read before the opening, so that what is marked as seen is the matter that was there when the
  // user asked for the task.
  const attention = sessionAttention(context, row.id)
  context.data.sessionId = row.id
  await openSelectedSession(context)
  markSessionSeen(context, row.id, attention?.id)
  await context.persist()
}
