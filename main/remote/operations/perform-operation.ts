/*
 * Finds the handler for a remote operation, runs it as one job of the context's queue and sorts
 * its failures into refusals and cases of doubt. Wrappers look up the project, then the session,
 * then the agent connection, as far as a handler needs them. Handlers report through
 * `mayHaveEffect` on the shared step whether something may already have changed, and the catch
 * block decides by that flag.
 */
import { hasCode, toDesktopError } from '../../../common/errors/index.ts'
import type { OperationResult, RemoteOperationKind } from '../../../common/remote/index.ts'
import { isKeyOf } from '../../../lib/pure/records.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { remoteDisabled, type ScopedSession } from '../workspace/remote-access.ts'
import { renameFile, saveFile } from './file-operations.ts'
import { type OperationDependencies, OperationStep } from './operation-step.ts'
import { createProject, editProject } from './project-operations.ts'
import { updateQueue } from './queue-update.ts'
import { enqueueMessage, invalidMessage, sendMessage } from './send-message.ts'
import { createSession, restoreSession, setSessionFiles } from './session-operations.ts'
import { answerQuestion, approve, stopTurn } from './turn-operations.ts'

type Handler = (step: OperationStep) => Promise<OperationResult>
type SessionHandler = (step: OperationStep, session: ScopedSession) => Promise<OperationResult>
type TurnHandler = (
  step: OperationStep,
  session: ScopedSession,
  connection: AgentConnection,
) => Promise<OperationResult>

/**
 * The type demands a handler for each kind but the two excluded ones, which are refused as invalid
 * if they arrive here. Three project kinds share `editProject`, which tells them apart by `kind`.
 */
const handlers: Record<Exclude<RemoteOperationKind, 'directory.list' | 'plan.run'>, Handler> = {
  'project.create': createProject,
  'project.update': editProject,
  'project.archive': editProject,
  'project.restore': editProject,
  'session.create': createSession,
  'session.restore': inSession(restoreSession),
  'session.files': inSession(setSessionFiles),
  'files.rename': inSession(renameFile),
  'files.save': inSession(saveFile),
  'queue.update': inOpenSession(updateQueue),
  'queue.enqueue': inOpenSession(enqueueMessage),
  'session.send': inOpenSession(sendMessage),
  'session.approve': inOpenSession(approve),
  'session.answer': inOpenSession(answerQuestion),
  'session.stop': inOpenSession(stopTurn),
}

/** Takes its turn among the window's actions. A `DesktopError` is a refusal; after any other failure, who knows. */
export function performOperation(dependencies: OperationDependencies): Promise<OperationResult> {
  const { context, operation, isLive } = dependencies
  // Taken at the call, not inside the job, so it stands for the account that was signed in when
  // the operation came, however long the job waits.
  const sameAccount = context.signInFence()
  return context.queue.run(async () => {
    // Declared outside the `try` so that the catch can read it. It is still undefined if the
    // failure came before the step was made, which counts as a refusal.
    let step: OperationStep | undefined
    try {
      if (!isLive()) throw remoteDisabled()
      await sameAccount.after(context.ready())
      step = new OperationStep(dependencies)
      step.check()
      // The kind comes from the client, so the type alone guarantees nothing. An unknown one, or a
      // name like `constructor`, must not reach the call below.
      if (!isKeyOf(handlers, operation.kind)) throw invalidMessage()
      return await handlers[operation.kind](step)
    } catch (error) {
      // A client that is left in doubt holds back all that comes after, until somebody has looked.
      if (!step?.mayHaveEffect) throw toDesktopError(error)
      // Told that it was refused, the client would ask for it a second time.
      const isCutOff = hasCode(error, 'REMOTE_DISABLED', 'SESSION_CHANGED')
      // A plain `Error` isn't taken for a refusal as a `DesktopError` would be. The first error
      // stays attached as the cause.
      throw isCutOff ? new Error(messageOf(error), { cause: error }) : error
    }
  })
}

function inSession(handler: SessionHandler): Handler {
  return async step => {
    const { kind, project_id, session_id } = step.operation
    const { project } = await step.after(step.project(project_id, { refuseArchived: true }))
    // Restoring is the one operation here whose session may be archived; its project may not be.
    const rule = { projectId: project.id, refuseArchived: kind !== 'session.restore' }
    return handler(step, await step.after(step.session(session_id, rule)))
  }
}

function inOpenSession(handler: TurnHandler): Handler {
  // The session is checked before its runtime is asked for, so a refused or archived session
  // doesn't get that far.
  return inSession(async (step, session) =>
    handler(step, session, await step.after(step.context.getRuntime(session.id, true))),
  )
}
