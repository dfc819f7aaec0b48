/*
 * Three operations on a session as a whole: they start a draft, bring an archived session back, or
 * replace a topic's file list. Each one does its refusable checks first, then tells the step that
 * an effect may have happened, changes the local data and publishes. The result names the project
 * and the session, so a repeat that finds the work done can return the same answer without a
 * second change.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { OperationResult } from '../../../common/remote/index.ts'
import { makeAgentPolicy } from '../../../common/settings/index.ts'
import { newComposerQueue } from '../../../common/workbench/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { addDraftSession, currentSessionId, topicKinds, updateLocalSession } from '../../sessions/index.ts'
import { maxTitleLength } from '../reads/catalog.ts'
import type { ScopedSession } from '../workspace/remote-access.ts'
import type { OperationStep } from './operation-step.ts'

/** The draft's id comes from the operation's, so a repeat finds the same draft, or the thread that it became. */
export async function createSession(step: OperationStep): Promise<OperationResult> {
  const { context } = step
  const { operation_id, project_id, name, max_concurrent_subagents } = step.operation
  const { project } = await step.after(step.project(project_id, { refuseArchived: true }))
  // Hashing gives 32 hexadecimal digits whatever the length or characters of the operation id.
  const draftId = `draft:mobile-${sha256Hex(operation_id).slice(0, 32)}`
  const id = currentSessionId(context.data, draftId)
  // Another id means that the draft has become a thread, and a row in the locals means that an
  // earlier attempt added it. Both skip the creation and go straight to the result.
  if (id === draftId && !context.data.locals.some(row => row.id === id)) {
    const settings = await context.readSettings()
    step.beginEffect()
    addDraftSession(context, {
      id,
      projectId: project.id,
      policy: makeAgentPolicy(max_concurrent_subagents ?? settings.maxConcurrentSubagents),
      queue: newComposerQueue('workspace', settings.defaultAgentEffort, settings.defaultModel),
    })
    // A name that is missing or blank gives a falsy title, and the draft keeps the name it was
    // added with.
    const title = typeof name === 'string' && cutText(name.trim(), maxTitleLength)
    if (title) updateLocalSession(context.data, id, { name: title })
    await step.publish()
  }
  return { project_id: project.id, session_id: id }
}

export async function restoreSession(step: OperationStep, session: ScopedSession): Promise<OperationResult> {
  const { id, thread, archived, project } = session
  if (archived) {
    step.beginEffect()
    // The runtime goes first: if it fails, the local row stays archived and a repeat tries again.
    // A draft has no thread, so the local flag is enough.
    if (thread) await step.after(step.context.request('thread/unarchive', { threadId: id }))
    updateLocalSession(step.context.data, id, { archived: false })
    await step.publish()
  }
  return { project_id: project.id, session_id: id }
}

export async function setSessionFiles(step: OperationStep, { id, project }: ScopedSession): Promise<OperationResult> {
  const { context, scope, operation } = step
  if (!scope.cloud) throw new DesktopError('REMOTE_SCOPE', '此操作未开放。')
  const { expected_revision: expectedRevision, paths } = operation as Required<typeof operation>
  // It changes the state as its last step.
  await topicKinds.topicFiles(context, { kind: 'topicFiles', id, projectId: project.id, expectedRevision, paths })
  // Set after the call, so a refused change leaves the step without an effect.
  step.mayHaveEffect = true
  await step.publish()
  // A client that sent revision 4 gets 5, which it must send with its next change.
  return { project_id: project.id, session_id: id, revision: expectedRevision + 1 }
}
