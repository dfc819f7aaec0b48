/*
 * Deletes a session for good, whether it is a local draft or a runtime thread with descendants.
 * First come the checks, which change nothing: no unfinished copy, the right project, in the bin
 * unless forced, and nobody busy. Then connections are stopped and released, the runtime deletes
 * the thread, and only after that are snapshots, state and attachments cleared. The order matters,
 * since a refusal by the runtime must find the state still whole.
 */
import { isOccupied } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { SessionRow } from '../../../common/workbench/index.ts'
import { ImageSnapshots, RuntimeRpcError } from '../../agent/index.ts'
import { catalogContainsThread, readThread, threadPages } from '../catalog/listings.ts'
import { isInUnfinishedFork } from '../copies/fork-records.ts'
import { scopedSession } from '../lists/scoped-session.ts'
import { releaseSession } from '../open/open-sessions.ts'
import type { SessionContext } from '../session-context.ts'
import { collectAttachments } from '../state/attachments.ts'
import { findDraftSession } from '../state/desktop-state.ts'
import { forgetSessions } from './forget-sessions.ts'

interface DeleteOptions {
  /** Without one, the session must be in the list that is shown. */
  projectId?: string
  /** For an empty session, which never goes through the bin. */
  force?: boolean
}

const invalidThread = (message: string) => new DesktopError('INVALID_THREAD', message)
const busy = () => new DesktopError('BUSY', '请先停止会话及其关联任务，再彻底删除。')

/** For good, with its sub-agents. The state loses nothing until the runtime has deleted the thread. */
export async function deleteSession(context: SessionContext, id: string, options: DeleteOptions): Promise<void> {
  const { data } = context
  const fence = context.fence()
  if (isInUnfinishedFork(data, id)) throw new DesktopError('FORK_PENDING', '请先完成会话复制结果的核对，再彻底删除。')
  const row = await fence.after(findDeletable(context, id, options))
  // Looks at the session itself before the slower walk through its family, and is the only such
  // check that a draft gets.
  if (isBusy(context, id)) throw busy()
  const draft = findDraftSession(data, id)
  // The draft may have moved or left the bin since the row was found. `force` excuses it from the
  // bin but not from the project.
  if (draft && (draft.projectId !== row.projectId || !(draft.archived || options.force))) {
    throw invalidThread('会话已恢复，请刷新回收站。')
  }
  const ids = draft ? [id] : await restingFamilyOf(context, row, options)

  for (const member of ids) {
    // A member without an open connection gives undefined, and `Promise.resolve` lets the fence
    // wait on that as well.
    await fence.after(Promise.resolve(context.runtimes.get(member)?.stop(true)))
    await fence.after(releaseSession(context, member))
  }
  // Only the root is named here, while the loops around it go through the ids of the whole family.
  if (!draft) await deleteThread(context, id)
  const snapshots = new ImageSnapshots(context)
  // The thread is already gone, so a snapshot that can't be deleted is reported and the clean-up
  // goes on.
  for (const member of draft ? [] : ids) await fence.after(snapshots.deleteThread(member).catch(context.report))

  forgetSessions(data, ids, context.clock.now())
  for (const member of ids) context.events.emit('browser-task-deleted', member)
  await context.persist()
  await fence.after(collectAttachments(context))
  await context.list()
}

async function findDeletable(context: SessionContext, id: string, { projectId, force }: DeleteOptions) {
  if (projectId) return scopedSession(context, id, projectId, force ? undefined : true)
  const row = context.sessions.find(listed => listed.id === id)
  // Both must hold: the list on show is the bin, and the row is marked as archived.
  const isInBin = context.archived && row?.archived
  if (!row || row.projectId !== context.data.projectId || !(isInBin || force)) {
    throw invalidThread('只能彻底删除当前项目回收站中的会话。')
  }
  return row
}

/** The thread's id and those of its descendants. Fails unless the runtime agrees that all of them may go. */
async function restingFamilyOf(context: SessionContext, { id, projectId }: SessionRow, { force }: DeleteOptions) {
  if (!force && !(await catalogContainsThread(context, id, projectId, true))) {
    throw invalidThread('会话已恢复或不存在，请刷新回收站。')
  }
  // A set, because the listings may name the root or a thread twice, and each member should be
  // stopped once.
  const ids = new Set([id])
  for (const archived of [false, true]) {
    for await (const threads of threadPages(context, { ancestorThreadId: id, archived })) {
      // The runtime's status and this app's own connection are both asked, as either can know of
      // work that the other doesn't show. One busy descendant stops the whole deletion.
      if (threads.some(thread => thread.status.type === 'active' || isBusy(context, thread.id))) throw busy()
      for (const thread of threads) ids.add(thread.id)
    }
  }
  // Read afresh after the pages, since the root may have changed project or started work during
  // the walk.
  const thread = await readThread(context, id)
  if (thread.projectId !== projectId) throw invalidThread('会话所属项目已变化，请刷新回收站。')
  if (thread.status.type === 'active') throw busy()
  return [...ids]
}

function isBusy({ runtimes }: SessionContext, id: string): boolean {
  const connection = runtimes.get(id)
  // A session that waits on `waitingHitl` counts as busy even when its state isn't occupied.
  return connection !== undefined && (isOccupied(connection.state) || connection.waitingHitl)
}

async function deleteThread(context: SessionContext, threadId: string): Promise<void> {
  try {
    await context.request('thread/delete', { threadId })
  } catch (error) {
    // Recognised by the wording of the runtime's message. Any other error, or another wording, is
    // passed on unchanged.
    const isReferenced =
      error instanceof RuntimeRpcError && /forked history still references/i.test(error.runtimeMessage)
    if (isReferenced)
      throw new DesktopError('SESSION_HISTORY_REFERENCED', '该会话的历史仍被副本引用，暂时无法彻底删除。')
    throw error
  }
}
