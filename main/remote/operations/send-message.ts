/*
 * Sends a remote message at once or puts it in the session's queue. Both ways check the content,
 * then compose the item, which stages its files and records its options under an id derived from
 * the operation's. A direct message travels in a private queue through `dispatch`, and the item's
 * state afterwards decides between refusal and doubt. A queued one joins the session's own queue
 * and is left to `commitAndDrain`.
 */
import { isOccupied, isRecovering } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import {
  maxRemoteTextLength,
  type OperationResult,
  type RemoteWorkspaceOperation,
  remoteMessageId,
  remotePermissions,
} from '../../../common/remote/index.ts'
import { isAgentEffort, normalizeAgentEffort } from '../../../common/settings/index.ts'
import {
  type ComposerQueue,
  isQueueItemLocked,
  newComposerQueue,
  pauseReasons,
  type QueueItem,
} from '../../../common/workbench/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { composerOf, currentSessionId, dispatch, enqueueDraft, type SessionContext } from '../../sessions/index.ts'
import type { ScopedSession } from '../workspace/remote-access.ts'
import { stageAttachments } from './attachments.ts'
import type { OperationStep } from './operation-step.ts'
import { isFullAccess } from './pre-checks.ts'
import { commitAndDrain } from './queue-update.ts'

const maxQueuedMessages = 32

export const invalidMessage = () => invalidInput('消息内容无效。')

/** The message has a queue of its own, so what the user is writing or has queued at the computer stays as it is. */
export async function sendMessage(
  step: OperationStep,
  { id, project }: ScopedSession,
  connection: AgentConnection,
): Promise<OperationResult> {
  const { context } = step
  checkContent(step.operation)
  // Asked before composing, so a message to a busy session fetches no files and leaves no records
  // behind.
  if (isBusy(context, id, connection)) {
    throw new DesktopError('REMOTE_SESSION_BUSY', '会话正在执行或有待处理事项，输入已保留。')
  }
  const { queue, item } = await composeMessage(step, id, connection)
  // From here on a failure counts as doubt, unless `sendFailure` finds that the message can't have
  // left and takes the mark back.
  step.beginEffect()
  await dispatch(context, id, item, { privateQueue: queue }).catch(error => {
    throw sendFailure(step, queue, item, error)
  })
  // `dispatch` can also return without an error and leave the item where it was. The message then
  // hasn't gone, and the queue's reason for pausing, if there is one, is told to the client.
  if (queue.items.includes(item)) {
    const held = new DesktopError('REMOTE_SEND_UNCONFIRMED', queue.paused ?? '消息尚未发送，请稍后重试。')
    throw sendFailure(step, queue, item, held)
  }
  // If this check fails the message has already gone. `mayHaveEffect` is still set, so the client
  // hears of doubt and not of a refusal.
  step.check()
  const sessionId = currentSessionId(context.data, id)
  return { project_id: project.id, session_id: sessionId, turn_id: connection.state.turnId ?? undefined }
}

export async function enqueueMessage(
  step: OperationStep,
  { id, project }: ScopedSession,
  connection: AgentConnection,
): Promise<OperationResult> {
  const { context, scope, operation } = step
  const { data } = context
  checkContent(operation)
  const queue = composerOf(data, id)
  // With 31 items one more is taken; with 32 it is refused. A desktop gets the same code whatever
  // its queue holds.
  if (!scope.cloud || queue.items.length >= maxQueuedMessages) {
    throw new DesktopError('QUEUE_LIMIT', '待发送消息最多 32 条。')
  }
  // An operation delivered twice finds its message by the derived id and adds no second one,
  // though the queue is still saved and drained.
  if (!queue.items.some(({ document }) => document.id === remoteMessageId(operation.operation_id))) {
    const { item } = await composeMessage(step, id, connection)
    // A stop holds back what was waiting then. The first message after it goes, as a local one does.
    if (queue.items.length === 0 && queue.paused === pauseReasons.stopped) queue.paused = null
    queue.items.push(item)
  }
  context.cloudQueueAccess.set(id, step.isLive)
  data.cloudQueues = { ...data.cloudQueues, [id]: true }
  await commitAndDrain(step, id, queue)
  return { project_id: project.id, session_id: id }
}

export function hasUnsentWork({ data }: SessionContext, sessionId: string): boolean {
  const { items, editingId } = composerOf(data, sessionId)
  // An open edit or a pending entry counts as unsent work even when no item is waiting.
  return Boolean(items.length > 0 || editingId || data.pending[sessionId])
}

function isBusy(context: SessionContext, sessionId: string, { state, waitingHitl }: AgentConnection): boolean {
  // A recovery would hold the message back, which then counts as refused although it could go a moment later.
  return isOccupied(state) || isRecovering(state.recovery) || waitingHitl || hasUnsentWork(context, sessionId)
}

function checkContent({ text = '', attachments = [] }: RemoteWorkspaceOperation): void {
  if (!isTextBetween(text, 0, maxRemoteTextLength) || !Array.isArray(attachments)) throw invalidMessage()
  // Text may be blank when there are files, but a message with neither is refused.
  if (!text.trim() && attachments.length === 0) throw invalidMessage()
}

async function composeMessage(step: OperationStep, sessionId: string, connection: AgentConnection) {
  const { context, scope, operation } = step
  const { data } = context
  const { text = '', effort, permission = 'workspace', attachments: references = [] } = operation
  if (references.length > 0 && !scope.cloud && !scope.plan) {
    throw new DesktopError('REMOTE_SCOPE', '此设备未开放云端附件传输。')
  }
  if ((effort !== undefined && !isAgentEffort(effort)) || !remotePermissions.includes(permission)) {
    throw invalidInput('执行配置无效。')
  }
  // Staging comes before any option is recorded, so a failed fetch leaves no entry for this
  // message.
  const attachments = await stageAttachments(step, references, connection)

  const own = composerOf(data, sessionId)
  // The session's queue lends its model, and its effort if the operation names none. `read_only`
  // doesn't show in the new queue, which says `workspace`; the requested permission is kept in
  // `remoteMessageOptions`.
  const queue = newComposerQueue(isFullAccess(permission) ? permission : 'workspace', effort ?? own.effort, own.model)
  const item = enqueueDraft(queue, { text, attachments }, context.newId)
  const id = remoteMessageId(operation.operation_id)
  // Replaces the id that `enqueueDraft` gave, so that the message can be recognized by its
  // operation.
  item.document.id = id
  data.remoteMessageOptions ??= {}
  data.remoteMessageOptions[id] = { effort: normalizeAgentEffort(effort), permission }
  if (references.length > 0) data.remoteMessageAttachments = { ...data.remoteMessageAttachments, [id]: references }
  return { queue, item }
}

/** The item's state tells whether the message may have left. Only if it can't have is the failure a refusal. */
function sendFailure(step: OperationStep, queue: ComposerQueue, item: QueueItem, error: unknown): unknown {
  // A locked item, or one that has gone from the queue, may have reached the agent.
  // `mayHaveEffect` stays set, and the plain `Error` keeps the failure from passing for a refusal.
  if (isQueueItemLocked(item) || !queue.items.includes(item)) return new Error(messageOf(error), { cause: error })
  // The item is still waiting and unlocked, so nothing was sent and `performOperation` may report
  // a refusal.
  step.mayHaveEffect = false
  if (error instanceof DesktopError) return error
  return new DesktopError('REMOTE_SEND_UNCONFIRMED', item.error ?? '消息尚未发送，请稍后重试。', undefined, {
    cause: error,
  })
}
