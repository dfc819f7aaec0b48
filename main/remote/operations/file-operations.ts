import { DesktopError, invalidInput, toDesktopError } from '../../../common/errors/index.ts'
import { maxRemoteEditBytes, type OperationResult } from '../../../common/remote/index.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import type { ProjectFiles } from '../../files/index.ts'
import { projectFilesOf } from '../reads/project-files.ts'
import type { ScopedSession } from '../workspace/remote-access.ts'
import type { OperationStep } from './operation-step.ts'

export async function renameFile(step: OperationStep, session: ScopedSession): Promise<OperationResult> {
  const { path, target } = step.operation
  const projectId = session.project.id
  if (typeof path !== 'string' || typeof target !== 'string')
    throw new DesktopError('INVALID_PATH', '无效的项目内路径。')
  const files = await filesWith(session, path)
  await step.after(files.renameFile(projectId, path, target, async () => step.beginEffect()))
  step.context.events.emit('change')
  return { project_id: projectId, session_id: session.id, path: target, previous_path: path }
}

export async function saveFile(step: OperationStep, session: ScopedSession): Promise<OperationResult> {
  const { path, version, file_text: text } = step.operation
  const isText = typeof text === 'string' && Buffer.byteLength(text) <= maxRemoteEditBytes
  if (!step.scope.cloud || !isText || !path || !version) throw invalidInput('文件保存参数无效。')
  const files = await filesWith(session, path)
  step.beginEffect()
  await files.action({ kind: 'save', projectId: session.project.id, path, text, version })
  return { session_id: session.id, path }
}

/** A file that is gone is a refusal: as a failure of the system it would leave the client in doubt. */
async function filesWith(session: ScopedSession, path: string): Promise<ProjectFiles> {
  const files = projectFilesOf(session)
  await files.path(session.project.id, path).catch(error => {
    throw hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? toDesktopError(error) : error
  })
  return files
}
