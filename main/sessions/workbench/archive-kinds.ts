/*
 * Moves a session into the bin or back, or deletes it. readResting first refuses one that is
 * active or belongs to another project. Then the connection is stopped and the draft or thread is
 * moved, and only after that does recordMove bring the local records in line. A draft is moved by
 * a change of the local state alone, while a thread needs the runtime. Saving is left to the
 * caller.
 */
import { isActiveStatus } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import { pauseQueue, pauseReasons } from '../../../common/workbench/index.ts'
import { readThreadArchiveStates } from '../../agent/index.ts'
import { catalogContainsThread, readThread } from '../catalog/listings.ts'
import { deleteSession } from '../deletion/delete-session.ts'
import { canDeleteEmptySession } from '../deletion/empty-session.ts'
import { scopedSession } from '../lists/scoped-session.ts'
import { assertIdle } from '../open/assert-idle.ts'
import { releaseSession } from '../open/open-sessions.ts'
import { composerOf } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import {
  clearSelectedSession,
  findDraftSession,
  setDirectoryEntry,
  updateLocalSession,
} from '../state/desktop-state.ts'
import { clearTaskReminder } from '../status/attention.ts'
import type { Commands } from './kind-handlers.ts'

export const archiveKinds = {
  async sessionArchive(context, { id, projectId, ...request }) {
    const { data } = context
    // Only a literal true archives. A missing value restores.
    const archived = request.archived === true
    const fence = context.fence()
    const { draft, thread } = await readResting(context, id, projectId)
    const connection = context.runtimes.get(id)
    // A thread that is already in the bin skips the emptiness check and the request to the
    // runtime, but its local records are still updated, so a repeated request can complete them.
    const isInBin = thread && archived && (await catalogContainsThread(context, id, thread.projectId, true))
    if (connection) await fence.after(connection.stop(true))
    // An empty session is deleted instead of archived. Restoring doesn't come here, nor does a
    // draft that is archived already.
    if (archived && !isInBin && !draft?.archived && (await canDeleteEmptySession(context, id, thread))) {
      return deleteSession(context, id, { projectId, force: true })
    }

    if (draft) updateLocalSession(data, id, { archived })
    else {
      // If the runtime refuses the move, this throws before the records below are changed.
      if (thread && !isInBin) await fence.after(moveThread(context, thread, archived))
      data.locals = data.locals.filter(row => row.id !== id)
    }
    await fence.after(releaseSession(context, id))
    recordMove(context, id, archived)
    await context.list()
  },

  sessionDelete: (context, { id, projectId }) => deleteSession(context, id, { projectId }),
} satisfies Commands

/** Fails unless the session belongs to the project, by default the selected one, and nothing of it runs. */
async function readResting(context: SessionContext, id: string, projectId: string | undefined) {
  const { data, runtimes } = context
  const draft = findDraftSession(data, id)
  const thread = draft ? undefined : await readThread(context, id)
  if (projectId) await scopedSession(context, id, projectId)
  if ((draft ?? thread)?.projectId !== (projectId ?? data.projectId)) {
    throw new DesktopError('INVALID_THREAD', '会话不属于当前项目。')
  }
  // A draft has no thread status, so its open connection decides; without one it counts as at
  // rest.
  const isActive = thread ? thread.status.type === 'active' : isActiveStatus(runtimes.get(id)?.state.status)
  if (isActive) throw new DesktopError('BUSY', '请先停止该会话。')
  if (thread) await assertIdle(context, id)
  return { draft, thread }
}

/** The runtime may fail after it has made the move, or because somebody else has. */
async function moveThread(context: SessionContext, { id, projectId }: RuntimeThread, archived: boolean) {
  const { home } = context
  // For a thread without an archive state this compares undefined, which equals neither true nor
  // false, so it counts as not moved in both directions.
  const isMoved = async () => (await readThreadArchiveStates(home, [id])).get(id)?.archived === archived
  if (await context.fence().after(isMoved())) return
  try {
    await context.request(archived ? 'thread/archive' : 'thread/unarchive', { threadId: id })
  } catch (error) {
    // The error is dropped if the thread turns out to be where it should be. For archiving,
    // finding it through catalogContainsThread is enough as well; a restore has only the first
    // test.
    if (!(await isMoved()) && !(archived && (await catalogContainsThread(context, id, projectId, true)))) throw error
  }
}

function recordMove(context: SessionContext, id: string, archived: boolean): void {
  const { data } = context
  const entry = data.taskDirectory?.[id]
  if (entry) setDirectoryEntry(data, id, { ...entry, archived })
  if (archived) {
    clearTaskReminder(data, id)
    context.events.emit('browser-task-deleted', id)
  }
  delete data.pending[id]
  // The queue is paused in both directions, with a different reason, so restoring a session
  // doesn't by itself set its queue going.
  pauseQueue(composerOf(data, id), archived ? pauseReasons.archived : pauseReasons.restored)
  if (data.sessionId === id) clearSelectedSession(data)
}
