/*
 * Changes the queue of waiting messages of a cloud session and then lets its head go. An update
 * must name the revision it was based on; the change is made in memory, and `commitAndDrain`
 * raises the revision, saves, and schedules the sending as a later job. Enqueued messages take the
 * same last step. Item states and `editingId` have to change together, since both decide what may
 * be edited.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { maxRemoteTextLength, type RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import type { ComposerQueue, QueueItem } from '../../../common/workbench/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { applyQueueOperation, composerOf, drain, findItem, takeOut } from '../../sessions/index.ts'
import type { ScopedSession } from '../workspace/remote-access.ts'
import type { OperationStep } from './operation-step.ts'

export async function updateQueue(step: OperationStep, { id }: ScopedSession, connection: AgentConnection) {
  const { context, scope, operation } = step
  if (!scope.cloud) throw new DesktopError('REMOTE_SCOPE', '队列未开放。')
  // Set before the revision is compared, so an update that is refused as stale still renews it.
  context.cloudQueueAccess.set(id, step.isLive)
  const queue = composerOf(context.data, id)
  // Of two updates based on revision 4, the first raises it to 5 and the second is refused instead
  // of acting on a queue its client hasn't seen.
  if (operation.expected_revision !== queue.revision)
    throw new DesktopError('QUEUE_CHANGED', '队列已更新，请刷新后重试。')

  const item = findItem(queue, operation.queue_item_id)
  if (operation.queue_action === 'resolveAccepted') {
    // The item is dropped only once the agent's history holds a message with its id. Dropping it
    // earlier could lose a message that didn't arrive.
    if (!item || !(await step.after(connection.hasUserMessage(item.document.id)))) {
      throw new DesktopError('QUEUE_UNCERTAIN', '原消息尚未在历史中确认，不能再次发送。')
    }
    takeOut(queue, item)
  } else changeQueue(step, queue, item)
  await commitAndDrain(step, id, queue)
  return { session_id: id }
}

/** The head goes behind this operation, also after a turn that was stopped or has failed: the user has asked for it. */
export async function commitAndDrain(step: OperationStep, sessionId: string, queue: ComposerQueue): Promise<void> {
  const { context } = step
  // Taken before the first await, so whatever breaks the fence while the state is being saved also
  // stops the drain.
  const fence = context.fence()
  // The caller has already changed the queue in memory, so a failure to save can no longer count
  // as a refusal.
  step.mayHaveEffect = true
  queue.revision++
  await step.publish()
  // Not awaited, because this operation is itself a job of that queue and would wait for one that
  // can't start before it ends. Errors therefore go to `report`, not to the client.
  context.queue.run(() => (fence.holds ? drain(context, sessionId) : undefined)).catch(context.report)
}

function changeQueue(
  { context, operation }: OperationStep,
  queue: ComposerQueue,
  item: QueueItem | undefined,
): unknown {
  const { queue_action: type, queue_item_id: id = '', before_id: beforeId = null } = operation
  // An empty draft takes the place of the session's own, so the shared queue operations can't
  // touch what the user is writing.
  const target = { queue, draft: { text: '', attachments: [] }, now: context.clock.now(), newId: context.newId }
  if (type === 'beginEdit') return beginEdit(queue, item)
  if (type === 'cancelEdit') return cancelEdit(queue, item)
  if (type === 'edit') return edit(queue, item, operation)
  if (type === 'pause' || type === 'resume') {
    applyQueueOperation(target, { type })
    return type === 'resume' && requeueUnsent(queue)
  }
  if (type === 'remove' || type === 'move') return applyQueueOperation(target, { type, id, beforeId })
  throw invalidInput('无效队列操作。')
}

/** The client has no other way to send again what didn't leave, as after a crash. */
function requeueUnsent({ items }: ComposerQueue): void {
  for (const item of items.filter(({ status }) => status === 'failed')) {
    item.status = 'queued'
    delete item.error
  }
}

// The client has an editor of its own, so these leave the session's draft alone.

function beginEdit(queue: ComposerQueue, item: QueueItem | undefined): void {
  // One item at a time can be in editing, and `editingId` names it.
  if (item?.status !== 'queued' || queue.editingId) throw new DesktopError('QUEUE_LOCKED', '请先完成当前队列编辑。')
  item.status = 'editing'
  queue.editingId = item.id
}

function cancelEdit(queue: ComposerQueue, item: QueueItem | undefined): void {
  if (item?.status !== 'editing' || queue.editingId !== item.id) {
    throw new DesktopError('QUEUE_CHANGED', '当前队列编辑已结束。')
  }
  endEdit(queue, item)
}

function edit(queue: ComposerQueue, item: QueueItem | undefined, { text }: RemoteWorkspaceOperation): void {
  // A queued item can be edited directly, without `beginEdit` before it.
  const isEditable = item?.status === 'queued' || item?.status === 'editing'
  if (!isEditable || !isTextBetween(text, 1, maxRemoteTextLength) || !text.trim()) {
    throw new DesktopError('QUEUE_LOCKED', '这条消息当前不能编辑。')
  }
  // Old text parts are replaced by a single one at the end. Other parts, such as files, keep their
  // order, and the document keeps its id.
  item.document.parts = [...item.document.parts.filter(({ type }) => type !== 'text'), { type: 'text', text }]
  endEdit(queue, item)
}

function endEdit(queue: ComposerQueue, item: QueueItem): void {
  item.status = 'queued'
  // Editing a queued item directly mustn't end the edit of another one, so the id is cleared only
  // if it is this item's.
  if (queue.editingId === item.id) delete queue.editingId
}
