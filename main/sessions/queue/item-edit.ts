import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { normalizeAgentEffort } from '../../../common/settings/index.ts'
import {
  type ComposerQueue,
  type DraftContent,
  documentToDraft,
  type QueueItem,
} from '../../../common/workbench/index.ts'
import { validateQueueDraft } from './message-checks.ts'
import { findItem, queuedContent, takeOut, unlockedItem } from './queue-items.ts'

// A queued message is edited in the composer itself. What the user was writing waits in the queue's backup meanwhile.

export function beginEdit(queue: ComposerQueue, draft: DraftContent, id: string): void {
  const item = unlockedItem(queue, id)
  if (queue.editingId || queue.backup) throw new DesktopError('DRAFT_PROTECTED', '请先完成编辑或恢复之前的草稿。')
  const { text, attachments } = draft
  queue.backup = { text, attachments }
  queue.backupModel = queue.model
  queue.backupEffort = normalizeAgentEffort(queue.effort)
  queue.model = item.model ?? queue.model
  queue.effort = normalizeAgentEffort(item.effort)
  queue.editingId = item.id
  item.status = 'editing'
  Object.assign(draft, documentToDraft(item.document))
}

export function editedItem(queue: ComposerQueue): QueueItem {
  const item = findItem(queue, queue.editingId)
  if (!item) throw invalidInput('没有正在编辑的消息。')
  return item
}

/** The new document id keeps the runtime's receipt of an earlier attempt from being taken for this text's. */
export function saveEdit(queue: ComposerQueue, draft: DraftContent, documentId: string): void {
  const item = findItem(queue, queue.editingId)
  if (!item) throw invalidInput('没有正在编辑的队列消息。')
  validateQueueDraft(draft)
  delete item.error
  // It is another message now, which goes with the permission that is chosen when it is sent.
  delete item.submission
  Object.assign(item, queuedContent(queue, draft, documentId))
  endEdit(queue, draft)
}

export function cancelEdit(queue: ComposerQueue, draft: DraftContent): void {
  // A second cancel, as from a double click, would wipe the draft that the first one brought back.
  if (!queue.editingId) return
  const item = findItem(queue, queue.editingId)
  if (item) {
    item.status = 'queued'
    delete item.error
  }
  endEdit(queue, draft)
}

export function detachEdit(queue: ComposerQueue): void {
  takeOut(queue, editedItem(queue))
  delete queue.editingId
  // Nobody would think of restoring an empty draft, and until then no other message can be edited.
  if (isEmpty(queue.backup)) forgetBackup(queue)
}

export function restoreDraft(queue: ComposerQueue, draft: DraftContent): void {
  if (!queue.backup || queue.editingId) return
  if (!isEmpty(draft)) throw new DesktopError('DRAFT_PROTECTED', '请先发送或保存当前草稿。')
  endEdit(queue, draft)
}

function endEdit(queue: ComposerQueue, draft: DraftContent): void {
  Object.assign(draft, queue.backup ?? { text: '', attachments: [] })
  queue.model = queue.backupModel
  queue.effort = normalizeAgentEffort(queue.backupEffort)
  delete queue.editingId
  forgetBackup(queue)
}

function forgetBackup(queue: ComposerQueue): void {
  delete queue.backup
  delete queue.backupModel
  delete queue.backupEffort
}

function isEmpty(draft: DraftContent | undefined): boolean {
  return !draft?.text && !draft?.attachments.length
}
