/*
 * Selects, creates, changes and reorders projects. Selecting or creating one moves the shared
 * selection and continues with its sessions, while updates and moves are sent as requests, after
 * which the projects are loaded again so that the context shows the outcome.
 */
import { basename } from 'node:path'
import { invalidInput } from '../../../common/errors/index.ts'
import { buildProjectUpdate } from '../../../common/projects/index.ts'
import type { WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { loadProjects } from '../catalog/listings.ts'
import { newSession } from '../home/index.ts'
import { checkProjectFolder, findProjectAt } from '../home/project-folder.ts'
import { selectOnlySession } from '../lists/session-list.ts'
import { openSelectedSession } from '../open/open-sessions.ts'
import type { SessionContext } from '../session-context.ts'
import { assertProjectArchivable } from './assert-project-archivable.ts'
import type { Commands } from './kind-handlers.ts'

export const projectKinds = {
  async projectSelect(context, { id }) {
    delete context.data.emptyProjectId
    // Without an id the project selection is cleared. The session is cleared in both cases, since
    // the old one needn't belong to the new project.
    context.select(id ? context.readProject(id).id : null, null)
    await context.list()
    if (selectOnlySession(context)) await openSelectedSession(context)
  },

  async projectCreate(context, request) {
    const path = await context.fence().after(checkProjectFolder(context, request.path))
    // A folder that already has a project leads to that project, and the requested name is then
    // not used.
    const project = findProjectAt(context, path) ?? (await createProject(context, path, request))
    context.select(project.id, null)
    await newSession(context)
  },

  async projectUpdate(context, request) {
    const project = context.readProject(request.id)
    // Just archiving needs this check. It comes before the request, so a project that may not be
    // archived is left unchanged.
    if (request.archived === true) await assertProjectArchivable(context, project.id)
    await context.request('project/update', buildProjectUpdate(project, request))
    await loadProjects(context)
  },

  async projectMove(context, { id, beforeId }) {
    await context.request('project/move', { projectId: id, beforeProjectId: beforeId })
    await loadProjects(context)
  },
} satisfies Commands

function createProject(context: SessionContext, path: string, request: WorkbenchRequestOf<'projectCreate'>) {
  // A blank name falls back to the folder's own: `/work/notes` gives `notes`. The root `/` has no
  // base name, so the path itself is used.
  const name = request.name?.trim() || basename(path) || path
  if (name.length > 200 || !isTextBetween(request.key, 1, 200)) throw invalidInput('项目名称过长。')
  return context.createProject({ name, roots: [{ path }], idempotencyKey: request.key })
}
