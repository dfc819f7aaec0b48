/*
 * Creates, edits, archives and restores projects for a remote client. Each function finishes its
 * checks before it calls `beginEffect`, so that whatever they throw is reported as a refusal.
 * After the change the window is told through the `change` event.
 */
import { realpath, stat } from 'node:fs/promises'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { buildProjectUpdate, isProjectArchived, projectRevisionOf } from '../../../common/projects/index.ts'
import { type OperationResult, validateRemoteProjectName } from '../../../common/remote/index.ts'
import { hasOnlyKeys, isIntegerBetween } from '../../../lib/pure/records.ts'
import { assertProjectAtRest, loadProjects } from '../../sessions/index.ts'
import { rootUnavailable } from '../workspace/remote-access.ts'
import type { OperationStep } from './operation-step.ts'

export async function createProject(step: OperationStep): Promise<OperationResult> {
  const { context, operation } = step
  const path = await step.after(checkedFolder(step))
  // Links in `path` are already resolved, and it must equal a root exactly; a folder inside a
  // known project's root isn't a match.
  const known = context.projects.find(({ roots }) => roots.some(root => root.path === path))
  if (known && isProjectArchived(known)) {
    throw new DesktopError('REMOTE_PROJECT_UNAVAILABLE', '此目录的项目已归档，请先在电脑上恢复。')
  }
  // Returns before the name is validated and before any effect, so asking again for a known folder
  // changes nothing.
  if (known) return { project_id: known.id }

  const name = validateRemoteProjectName(operation.name)
  step.beginEffect()
  // Derived from the operation id, so the same operation delivered twice carries the same key:
  // `op` gives `mobile:op`.
  const idempotencyKey = `mobile:${operation.operation_id}`
  const project = await step.after(context.createProject({ name, roots: [{ path }], idempotencyKey }))
  context.events.emit('change')
  return { project_id: project.id }
}

export async function editProject(step: OperationStep): Promise<OperationResult> {
  const { context, scope } = step
  const { kind, project_id, session_id, patch, expected_revision: expectedRevision } = step.operation
  if (!scope.cloud || !isIntegerBetween(expectedRevision, 0) || session_id !== undefined) {
    throw invalidInput('无效的项目管理请求。')
  }
  const isUpdate = kind === 'project.update'
  // Restoring needs to find an archived project, so only an update refuses one.
  const { project } = await step.after(step.project(project_id, { refuseArchived: isUpdate }))
  const isPatch = hasOnlyKeys(patch, ['name', 'description']) && Object.keys(patch).length > 0
  // An update needs at least one of the two fields and no others. Archiving and restoring must
  // bring no patch at all, not even `{}`.
  if (isUpdate ? !isPatch : patch !== undefined) throw invalidInput('项目修改字段无效。')

  // Three values: undefined leaves the archive state out of an update, true archives and false
  // restores.
  const archived = isUpdate ? undefined : kind === 'project.archive'
  const update = buildProjectUpdate(project, { ...patch, expectedRevision, archived })
  // A cloud computer can't list plans: its service looks for active ones before it passes the operation on.
  if (archived) await assertProjectAtRest(context, project.id)
  step.beginEffect()
  await step.after(context.request('project/update', update))
  // The projects are loaded again before `change` is emitted, so that listeners find the new
  // state.
  await loadProjects(context)
  context.events.emit('change')
  return { project_id: project.id, revision: projectRevisionOf(update) }
}

async function checkedFolder(step: OperationStep): Promise<string> {
  if (!step.folder) throw new DesktopError('REMOTE_ROOT_UNAVAILABLE', '项目保存位置不可用。')
  const path = await realpath(step.folder)
  await step.context.validateWorkspace?.(path)
  // The resolved path is tested, so a link counts by the folder it leads to, not by where it lies.
  if (!(await step.opens([path]))) throw new DesktopError('REMOTE_SCOPE', '目录不在已开放范围内。')
  if (!(await stat(path)).isDirectory()) throw rootUnavailable()
  return path
}
