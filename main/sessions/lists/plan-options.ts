/*
 * Proposes or looks up an active project and gathers its unarchived sessions. The runtime's
 * threads get the time of their last activity and become rows, which are then merged with the
 * locally stored ones. Without a project the list is empty and the runtime isn't asked.
 */
import { isActiveStatus } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { PlanOptions, SessionRow } from '../../../common/workbench/index.ts'
import { listThreads } from '../catalog/listings.ts'
import type { SessionContext } from '../session-context.ts'
import { isHiddenThread } from '../state/desktop-state.ts'
import { mergeRows, threadRow } from './thread-row.ts'

/** Without an id a project is proposed. The empty id chooses none. */
export async function planOptions(context: SessionContext, wanted: unknown): Promise<PlanOptions> {
  const projects = context.activeProjects
  const project =
    wanted === undefined
      ? (context.findActiveProject(context.data.projectId) ?? projects[0])
      : context.findActiveProject(wanted)
  // Only a non-empty id that finds no active project fails. The empty one passes on to a null
  // `projectId`.
  if (wanted && !project) throw new DesktopError('INVALID_PROJECT', '项目不存在或已归档。')
  return { projects, projectId: project?.id ?? null, sessions: project ? await sessionsOf(context, project.id) : [] }
}

async function sessionsOf(context: SessionContext, projectId: string): Promise<SessionRow[]> {
  const { data, runtimes } = context
  const page = await listThreads(context, { projectId, archived: false, sortKey: 'updated_at' })
  const threads = await context.activity.rows(page.data.filter(thread => !isHiddenThread(data, thread)))
  const locals = data.locals
    .filter(row => row.projectId === projectId && !row.archived)
    .map(row => {
      // A live status replaces the stored one only while it is active; otherwise the row keeps its
      // own.
      const status = runtimes.get(row.id)?.state.status
      return { ...row, preview: row.preview ?? '', status: isActiveStatus(status) ? status : row.status }
    })
  // Threads come last, so for an id in both lists the runtime's row wins.
  return mergeRows([...locals, ...threads.map(thread => threadRow(data, thread, false))])
}
