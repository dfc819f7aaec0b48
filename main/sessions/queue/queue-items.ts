/*
 * Creates, finds and takes out the items of a composer queue. The lookups turn an unsuitable item
 * into a refusal before their caller has written anything, so operations can start with one and
 * then change the queue. Queueing a draft likewise checks the content and the limit before its
 * first write, and then empties the draft in place.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { normalizeAgentEffort } from '../../../common/settings/index.ts'
import {
  type ComposerQueue,
  type DraftContent,
  draftToDocument,
  isQueueItemLocked,
  type QueueItem,
} from '../../../common/workbench/index.ts'
import { validateQueueDraft } from './message-checks.ts'

const maxQueueItems = 50

/** What an item takes from the draft and the queue when it is queued, and again when an edit is saved. */
export function queuedContent(queue: ComposerQueue, draft: DraftContent, documentId: string): Omit<QueueItem, 'id'> {
  return {
    document: draftToDocument(draft, documentId),
    ...(queue.model && { model: queue.model }),
    effort: normalizeAgentEffort(queue.effort),
    permissionRevision: queue.permissionRevision,
    status: 'queued',
  }
}

/** Moves the draft's content into a new last item. */
export function enqueueDraft(queue: ComposerQueue, draft: DraftContent, newId: () => string): QueueItem {
  validateQueueDraft(draft)
  if (queue.items.length >= maxQueueItems) throw new DesktopError('QUEUE_LIMIT', '最多保留 50 条待发送消息。')
  // The first id drawn names the item, the second its document.
  const item = { id: newId(), ...queuedContent(queue, draft, newId()) }
  queue.items.push(item)
  // The caller holds this same object, so it is emptied and not replaced; `expanded` stays.
  draft.text = ''
  draft.attachments = []
  return item
}

export function findItem(queue: ComposerQueue, id: string | undefined): QueueItem | undefined {
  return queue.items.find(item => item.id === id)
}

export function unlockedItem(queue: ComposerQueue, id: string): QueueItem {
  const item = findItem(queue, id)
  // An id that is gone gets the same refusal as a locked item.
  if (!item || isQueueItemLocked(item)) throw new DesktopError('QUEUE_LOCKED', '消息已提交或结果未确认，请先核对记录。')
  return item
}

export function uncertainItem(queue: ComposerQueue, id: string): QueueItem {
  const item = findItem(queue, id)
  if (item?.status !== 'uncertain') throw invalidInput('消息不需要核对。')
  return item
}

export function hasUncertainItem(queue: ComposerQueue | undefined): boolean {
  return queue?.items.some(({ status }) => status === 'uncertain') ?? false
}

export function takeOut(queue: ComposerQueue, item: QueueItem): void {
  // Compares by identity and assigns a new array, so an `items` reference taken earlier still
  // holds the item.
  queue.items = queue.items.filter(other => other !== item)
}
