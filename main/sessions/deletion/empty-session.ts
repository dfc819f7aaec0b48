/*
 * Decides whether a session can be deleted without losing anything. The local state is asked
 * first, as it needs no waiting; then, for a session with a thread, the files under `home` and the
 * runtime's listing of descendants. The first sign of content answers false.
 */
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import type { ComposerQueue, DraftContent } from '../../../common/workbench/index.ts'
import { isNeverStartedThread } from '../../agent/index.ts'
import { listThreads } from '../catalog/listings.ts'
import { isInUnfinishedFork } from '../copies/fork-records.ts'
import type { SessionContext } from '../session-context.ts'

/** Whether the session holds nothing worth keeping. Without a thread it is a draft that never started. */
export async function canDeleteEmptySession(
  context: SessionContext,
  id: string,
  thread: RuntimeThread | undefined,
): Promise<boolean> {
  if (holdsAnything(context, id)) return false
  if (!thread) return true
  if (!(await context.fence().after(isNeverStartedThread(context.home, id, thread.cwd)))) return false
  for (const archived of [false, true]) {
    // Two rows are enough, since the listing may include the session itself: [id] passes, while
    // [id, child] or a further page means that something else depends on it.
    const { data, nextCursor } = await listThreads(context, { ancestorThreadId: id, archived, limit: 2 })
    if (nextCursor || data.some(other => other.id !== id)) return false
  }
  return true
}

function holdsAnything({ data, runtimes, clock }: SessionContext, id: string): boolean {
  const state = runtimes.get(id)?.state
  const lists = [data.topicFiles?.[id]?.paths, data.browserTasks[id]?.tabs, state?.items, state?.approvals]
  return (
    lists.some(list => list?.length) ||
    isWritten(data.drafts[id]) ||
    isQueueInUse(data.composers[id], clock.now()) ||
    Boolean(data.pending[id]) ||
    isInUnfinishedFork(data, id) ||
    Object.values(data.historyAttachmentOwners).some(owners => owners.includes(id))
  )
}

function isWritten(draft: DraftContent | undefined): boolean {
  // Text of nothing but spaces doesn't count, but a single attachment does.
  return Boolean(draft?.text.trim() || draft?.attachments.length)
}

function isQueueInUse(queue: ComposerQueue | undefined, now: number): boolean {
  if (!queue) return false
  // A removed item still counts while it can be brought back: with `expires` at 5000 it does at
  // 4999, and at 5000 no longer.
  const canUndo = queue.removed !== undefined && queue.removed.expires > now
  return queue.items.length > 0 || Boolean(queue.editingId) || isWritten(queue.backup) || canUndo
}
