/*
 * Renames or saves one project file for a remote client. Both functions check the operation's
 * fields and then leave the work to the project's files. They differ in how a failure is reported:
 * a rename can end in doubt once it has begun, whereas a save never sets `mayHaveEffect` and so
 * fails as a refusal.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { maxRemoteEditBytes, type OperationResult } from '../../../common/remote/index.ts'
import { projectFilesOf } from '../reads/project-files.ts'
import type { ScopedSession } from '../workspace/remote-access.ts'
import type { OperationStep } from './operation-step.ts'

export async function renameFile(step: OperationStep, session: ScopedSession): Promise<OperationResult> {
  const { path, target } = step.operation
  const projectId = session.project.id
  if (typeof path !== 'string' || typeof target !== 'string')
    throw new DesktopError('INVALID_PATH', '无效的项目内路径。')
  const files = projectFilesOf(session)
  // Passed as a callback, `beginEffect` marks the step only when the rename calls it, so an
  // earlier failure still counts as a refusal.
  await step.after(files.renameFile(projectId, path, target, async () => step.beginEffect()))
  step.context.events.emit('change')
  return { project_id: projectId, session_id: session.id, path: target, previous_path: path }
}

export async function saveFile(step: OperationStep, session: ScopedSession): Promise<OperationResult> {
  const { path, version, file_text: text } = step.operation
  // The limit counts UTF-8 bytes, not characters: `字` counts as 3. Empty text passes, so a file
  // can be emptied.
  const isText = typeof text === 'string' && Buffer.byteLength(text) <= maxRemoteEditBytes
  if (!step.scope.cloud || !isText || !path || !version) throw invalidInput('文件保存参数无效。')
  step.check()
  // It replaces the file as its last step, so whatever fails has left it as it was.
  await projectFilesOf(session).action({ kind: 'save', projectId: session.project.id, path, text, version })
  return { session_id: session.id, path }
}
