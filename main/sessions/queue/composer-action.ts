/*
 * Carries out what the user, or a caller such as a plan, asks of a session's message queue.
 * Requests are checked against the open session and the queue's revision, then go one of two ways.
 * Plain changes are applied, saved and followed by a drain if they may have freed the queue's
 * head, while sends by hand go to the dispatcher with their item. Waits are guarded by fences,
 * because account, queue or runtime can change in the meantime.
 */
import { isOccupied } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import {
  type ComposerOperation,
  type ComposerQueue,
  type DraftContent,
  documentToDraft,
  pauseReasons,
  type QueueItem,
} from '../../../common/workbench/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { dispatch } from './dispatch.ts'
import { drain, drainAfterTurn, drainableHead } from './drain.ts'
import { editedItem } from './item-edit.ts'
import { checkModelId, validateQueueDraft } from './message-checks.ts'
import type { QueueHost } from './queue-host.ts'
import { enqueueDraft, findItem, uncertainItem } from './queue-items.ts'
import { applyQueueOperation } from './queue-operations.ts'
import { keepForHistory, returnToQueue } from './sent-message.ts'
import { SessionFence } from './session-fence.ts'
import { commit, composerOf, draftOf, isOpenForInput, stopVersionOf } from './session-records.ts'
import { switchModel } from './switch-model.ts'

/** After these, the head of the queue may be free to go. */
const unblocking: ComposerOperation['type'][] = [
  'enqueue',
  'resume',
  'saveEdit',
  'cancelEdit',
  'detachEdit',
  'confirmPermission',
  'remove',
  'move',
  'permission',
]

export interface ComposerRequest {
  sessionId: string
  /** Of the queue, as the caller saw it. Without one, the current one is meant. */
  revision?: number
  operation: ComposerOperation
  /** For a caller other than the user, such as a plan. */
  needNotBeOpen?: boolean
  /** That caller's own message, in place of the session's draft. */
  draft?: DraftContent
}

interface Composer {
  host: QueueHost
  sessionId: string
  queue: ComposerQueue
  draft: DraftContent
}

export async function composerAction(host: QueueHost, request: ComposerRequest): Promise<void> {
  const { sessionId, operation } = request
  if (!request.needNotBeOpen && !isOpenForInput(host, sessionId)) {
    throw new DesktopError('INVALID_THREAD', '请选择可执行会话。')
  }
  const draft = request.draft ?? draftOf(host.data, sessionId)
  const composer = { host, sessionId, queue: composerOf(host.data, sessionId), draft }
  // The presence of the key counts: a `revision` that is there but undefined is compared too, and
  // refused. A caller without a revision must leave the key out.
  if ('revision' in request && request.revision !== composer.queue.revision) {
    throw new DesktopError('QUEUE_CHANGED', '队列已更新，请重试。')
  }
  if (!isRecord(operation)) throw invalidInput('无效队列操作。')

  switch (operation.type) {
    case 'model':
      return switchModel(host, sessionId, operation.value)
    case 'resolveAccepted':
      return checkReceipt(composer, operation.id)
    case 'enqueue':
      await prepareDraft(composer)
      // Asked after prepareDraft, which may wait for the model while a turn starts or ends.
      return isIdle(composer) ? sendDraft(composer) : change(composer, operation)
    case 'sendNow':
      await prepareDraft(composer)
      return sendDraft(composer)
    case 'dispatch':
      return sendItem(composer, operation.id)
    case 'sendEditedNow':
      return sendEdited(composer)
    default:
      return change(composer, operation)
  }
}

async function change(composer: Composer, operation: ComposerOperation): Promise<void> {
  const { host, sessionId, queue } = composer
  const fence = new SessionFence(host)
  // Nothing has waited since the revision was checked, so the operation meets the queue that the
  // caller saw.
  apply(composer, operation)
  await fence.after(commit(host, queue))
  // The connection holds a permission of its own, which would otherwise keep the earlier value.
  if (operation.type === 'permission') (await fence.after(host.getRuntime(sessionId))).permission = queue.permission
  if (unblocking.includes(operation.type)) await drain(host, sessionId)
  // The turn may have ended while the message was gone.
  if (operation.type === 'undo') await drainAfterTurn(host, sessionId)
}

function apply({ host, queue, draft }: Composer, operation: ComposerOperation): void {
  applyQueueOperation({ queue, draft, now: host.clock.now(), newId: host.newId }, operation)
}

/** An item keeps the model with which it was queued, so the queue must know one first. */
async function prepareDraft({ host, sessionId, queue, draft }: Composer): Promise<void> {
  validateQueueDraft(draft)
  if (queue.model) return
  // Watches the queue object and its revision too, so that a queue changed during the wait is not
  // given a model chosen for its earlier state.
  const fence = new SessionFence(host, undefined, () => [host.data.composers[sessionId], queue.revision])
  const connection = await fence.after(host.getRuntime(sessionId))
  const known = () => connection.selectedModel ?? connection.state.model
  // `known` is a function because the values are read anew after this call. If there is still no
  // model, the queue goes without one and the dispatcher looks again before sending.
  if (!known()) await connection.modelStatus()
  await fence.checkAccount()
  if (known()) queue.model = checkModelId(known())
}

function isIdle({ host, sessionId }: Composer): boolean {
  const state = host.runtimes.get(sessionId)?.state
  // Without a runtime no turn is under way here, so the draft can go at once.
  if (!state) return true
  if (isOccupied(state)) return false
  // The turn has ended this moment and an older message is next: the new one must not overtake it.
  return !(state.status === 'completed' && drainableHead(host, sessionId))
}

async function sendDraft(composer: Composer): Promise<void> {
  const { host, queue, draft } = composer
  refuseDuringEdit(queue)
  // `false` keeps a pause in force while other messages wait: with two older items in a paused
  // queue, this one goes and they stay. Sending a queued or edited item lifts the pause.
  await sendByHand(composer, enqueueDraft(queue, draft, host.newId), false)
}

async function sendItem(composer: Composer, id: string): Promise<void> {
  refuseDuringEdit(composer.queue)
  const item = findItem(composer.queue, id)
  if (!item) throw invalidInput('消息不存在。')
  await sendByHand(composer, item, true)
}

async function sendEdited(composer: Composer): Promise<void> {
  // Fetched while the edit is still open, since saving it ends the edit.
  const item = editedItem(composer.queue)
  apply(composer, { type: 'saveEdit' })
  await sendByHand(composer, item, true)
}

function refuseDuringEdit(queue: ComposerQueue): void {
  if (queue.editingId) throw new DesktopError('QUEUE_EDITING', '请先保存或取消队列编辑。')
}

/** The send's own first save stores the item. Until then the disk has the message as a draft, so a kill loses nothing. */
async function sendByHand({ host, sessionId, queue }: Composer, item: QueueItem, clearPause: boolean): Promise<void> {
  const fence = new SessionFence(host)
  // Raised before the first wait, so a second request with the earlier revision is refused instead
  // of acting on the same queue.
  queue.revision++
  try {
    await dispatch(host, sessionId, item, { manual: true, clearPause })
  } catch (error) {
    // An item that is still `queued` failed before the dispatcher marked it, so the save which
    // would have stored it has not happened.
    if (fence.holds && item.status === 'queued') await host.persist()
    throw error
  }
}

async function checkReceipt(composer: Composer, id: string): Promise<void> {
  const { host, sessionId, queue } = composer
  const item = uncertainItem(queue, id)
  const text = '会话状态已变化，消息已保留，请重新核对。'
  const fence = new SessionFence(host, text, () => [host.data.composers[sessionId], stopVersionOf(host, sessionId)])
  const connection = await fence.after(host.getRuntime(sessionId))
  // Created after getRuntime, so that the runtime it watches is the one asked for the receipt. A
  // queue edited during the question also makes the answer void.
  const sameQueue = new SessionFence(host, text, () => [host.runtimes.get(sessionId), queue.revision])
  const { state } = await sameQueue.after(fence.after(connection.checkMessageReceipt(item.document.id)))

  if (state === 'accepted') {
    // Takes the attachments from the item before the change below resolves it.
    keepForHistory(host.data, sessionId, documentToDraft(item.document).attachments)
    return change(composer, { type: 'resolveAccepted', id })
  }
  if (state === 'rejected') {
    returnToQueue(connection, item)
    // The pause keeps the returned message from going out again without the user.
    queue.paused = pauseReasons.notSent
  } else item.error = '接收状态仍未确认，消息已保留，请稍后再次检查。'
  await commit(host, queue)
}
