/*
 * Builds the request for a sidebar change, tells whether the workspace shows that change yet, and
 * puts a refusal into words. The runner posts the request, and after an applied receipt it keeps
 * polling for as long as there is a sync note.
 */
import type { CloudSidebarOperation } from '../../../common/projects/index.ts'
import { refusalCode } from '../../base/index.ts'
import { type CloudReceipt, type CloudWorkspace, cloudErrorText, projectOperationErrorText } from '../client/index.ts'

export function requestOf(operation: CloudSidebarOperation) {
  const { id, kind, target } = operation
  return {
    kind,
    operation_id: id,
    project_id: target.projectId,
    ...(target.sessionId && { session_id: target.sessionId }),
    ...('expectedRevision' in operation && { expected_revision: operation.expectedRevision }),
    ...(kind === 'session.files' && { paths: operation.paths }),
    ...(kind === 'project.update' && { patch: operation.patch }),
    ...(kind === 'session.create' && { name: '新会话' }),
  }
}

/** The catalogue may lag behind the receipt. Until it shows the change, the next edit would be based on an old revision. */
export function syncNoteOf(
  operation: CloudSidebarOperation,
  result: CloudReceipt['result'],
  { projects, sessions }: CloudWorkspace,
): string | undefined {
  if (!('expectedRevision' in operation)) return undefined
  const { projectId, sessionId } = operation.target
  // A missing entry counts as -1, and so as behind. With an expected revision of 0 and none in the
  // result, the workspace has to reach 1.
  const isBehind = (shown = -1) => shown < (result.revision ?? operation.expectedRevision + 1)
  if (operation.kind === 'session.files') {
    const session = sessions.find(({ id }) => id === (result.session_id ?? sessionId))
    return isBehind(session?.topicFiles?.revision) ? '关联已保存，正在同步…' : undefined
  }
  return isBehind(projects.find(({ id }) => id === projectId)?.revision) ? '修改已执行，正在同步项目状态…' : undefined
}

export function refusalTextOf(failure: unknown): string {
  const code = refusalCode(failure) ?? ''
  // `PROJECT_REVISION_CONFLICT` takes the first branch, `CLOUD_COMPUTER_NOT_READY` the second, as
  // does a failure without a code.
  return /^(PROJECT|TOPIC)_/.test(code) ? projectOperationErrorText(code) : cloudErrorText(failure)
}
