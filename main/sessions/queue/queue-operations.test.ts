/*
 * Checks the queue's operations and its repair after a restart on plain objects, without a
 * runtime. `aComposer` builds a queue and a draft and hands out an `apply` that changes those same
 * two objects, so tests apply operations in order and then look at both. Time is a plain number
 * and ids count up from `new-1`, which makes expiry and identity exact. Refusals are checked
 * together in one table, where the state must equal a copy taken before.
 */
import { expect, test } from 'vitest'
import type { DesktopError } from '../../../common/errors/index.ts'
import type { StagedAttachment } from '../../../common/files/index.ts'
import {
  type ComposerOperation,
  type ComposerQueue,
  documentToDraft,
  emptySessionDraft,
  newComposerQueue,
  type QueueItem,
  type SessionDraft,
} from '../../../common/workbench/index.ts'
import { aQueueItem } from '../../../common/workbench/workbench.fixture.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { applyQueueOperation } from './queue-operations.ts'
import { dropExpiredRemoval, repairQueueAfterRestart } from './queue-repair.ts'

/**
 * The id is also the text, so that `order()` can show which items stand where.
 */
const items = (...ids: string[]) => ids.map(id => aQueueItem({ id, text: id }))
const one = (status: QueueItem['status']) => ({ items: [aQueueItem({ id: 'a', status })] })
const files = (...sizes: number[]) =>
  sizes.map((size, index): StagedAttachment => ({ id: `f${index}`, name: 'counts.csv', kind: 'file', size }))
/**
 * Together 40 MiB in eight files, which is still accepted. The refusals below go just past it:
 * nine files, or two of 20 MiB and one byte more.
 */
const eightOfFiveMiB = Array<number>(8).fill(5 * MiB)

function aComposer(queueFields: Partial<ComposerQueue> = {}, draftFields: Partial<SessionDraft> = {}) {
  const queue = { ...newComposerQueue(), items: items('a', 'b', 'c'), ...queueFields }
  const draft = { ...emptySessionDraft(), ...draftFields }
  let ids = 0
  // Operations happen at 0 unless told otherwise, so a removal expires at 15,000.
  const apply = (operation: ComposerOperation, now = 0) =>
    applyQueueOperation({ queue, draft, now, newId: () => `new-${++ids}` }, operation)
  return {
    queue,
    draft,
    apply,
    order: () => queue.items.map(({ document }) => documentToDraft(document).text).join(' '),
  }
}

/**
 * Exactly at the limit, so one more has to be refused.
 */
const fifty = { items: items(...Array.from({ length: 50 }, (_, index) => `${index}`)) }
/**
 * A queue that has a backup counts as holding a draft set aside by an edit.
 */
const backup = emptySessionDraft()

// The first column needs to be contained in the code and message, so a row may give the code
// alone. Some operations are deliberately outside the type, hence `object`: `confirmed: 'yes'` is
// truthy but not `true`, and `constructor` is a name that every plain object inherits, which a
// bare lookup in the rules would find.
test.each<[string, object, Partial<ComposerQueue>?, Partial<SessionDraft>?]>([
  ['INVALID_INPUT 请输入文字或添加附件。', { type: 'enqueue' }, {}, { text: ' \n' }],
  ['INVALID_INPUT 请输入文字或添加附件。', { type: 'enqueue' }, {}, { text: 'x'.repeat(50_001) }],
  ['ATTACHMENT_LIMIT', { type: 'enqueue' }, {}, { attachments: files(20 * MiB, 20 * MiB, 1) }],
  ['ATTACHMENT_LIMIT', { type: 'enqueue' }, {}, { attachments: files(...Array(9).fill(1)) }],
  ['QUEUE_LIMIT', { type: 'enqueue' }, fifty, { text: 'one more' }],
  ['INVALID_INPUT 无效模型。', { type: 'model', value: 'two words' }],
  ['INVALID_INPUT 无效推理强度。', { type: 'effort', value: 'max' }],
  ['INVALID_INPUT 无效权限。', { type: 'permission', value: 'root', confirmed: true }],
  ['CONFIRM_REQUIRED', { type: 'permission', value: 'full', confirmed: 'yes' }],
  ['QUEUE_UNCERTAIN', { type: 'resume' }, one('uncertain')],
  ['QUEUE_LOCKED 消息已提交', { type: 'move', id: 'a', beforeId: null }, one('sending')],
  ['QUEUE_LOCKED 消息已提交', { type: 'remove', id: 'a' }, one('uncertain')],
  ['QUEUE_LOCKED 消息已提交', { type: 'edit', id: 'gone' }],
  ['QUEUE_LOCKED 消息已提交', { type: 'confirmPermission', id: 'a' }, one('uncertain')],
  ['QUEUE_LOCKED 编辑完成后', { type: 'move', id: 'a', beforeId: null }, one('editing')],
  ['QUEUE_LOCKED 请先完成或取消', { type: 'remove', id: 'a' }, one('editing')],
  ['INVALID_INPUT 排序目标不存在。', { type: 'move', id: 'a', beforeId: 'gone' }],
  ['DRAFT_PROTECTED 请先完成编辑', { type: 'edit', id: 'a' }, { backup }],
  ['DRAFT_PROTECTED 请先发送', { type: 'restoreDraft' }, { backup }, { text: 'unsent' }],
  ['INVALID_INPUT 没有正在编辑的队列消息。', { type: 'saveEdit' }],
  ['INVALID_INPUT 请输入文字或添加附件。', { type: 'saveEdit' }, { ...one('editing'), editingId: 'a', backup }],
  ['INVALID_INPUT 没有正在编辑的消息。', { type: 'detachEdit' }],
  ['INVALID_INPUT 消息不需要核对。', { type: 'resolveAccepted', id: 'a' }],
  ['INVALID_INPUT 无效队列操作。', { type: 'constructor' }],
])('%s refuses %j and changes nothing', (expected, operation, queueFields, draftFields) => {
  const { queue, draft, apply } = aComposer(queueFields, draftFields)
  // A deep copy, because operations change queue and draft in place and would change a mere
  // reference too.
  const before = structuredClone({ queue, draft })
  // Stays empty if nothing is thrown, which then fails the check for the expected text.
  let refusal = ''
  try {
    apply(operation as ComposerOperation)
  } catch (error) {
    refusal = `${(error as DesktopError).code} ${(error as DesktopError).message}`
  }
  expect(refusal).toContain(expected)
  expect({ queue, draft }).toEqual(before)
})

test('the draft becomes the last item, with the settings of that moment', () => {
  const content = { text: 'd', attachments: files(...eightOfFiveMiB), expanded: { plan: true } }
  const { queue, draft, apply } = aComposer({ model: 'm1', effort: 'high' }, content)
  apply({ type: 'enqueue' })
  // Comes after the enqueue, so the item must still have `high`.
  apply({ type: 'effort', value: 'low' })
  expect(queue.items[3]).toMatchObject({ model: 'm1', effort: 'high', status: 'queued' })
  // One part for the text and eight for the files.
  expect(queue.items[3]?.document.parts).toHaveLength(9)
  expect(draft).toEqual({ text: '', attachments: [], expanded: { plan: true } })
})

// The last row moves an item before itself, which has to leave the order alone.
test.each([
  ['a', 'c', 'b a c'],
  ['c', 'a', 'c a b'],
  ['a', null, 'b c a'],
  ['b', 'b', 'a b c'],
])('moving %s before %s gives %s', (id, beforeId, expected) => {
  const { apply, order } = aComposer()
  apply({ type: 'move', id, beforeId })
  expect(order()).toBe(expected)
})

// The removal at 0 expires at 15,000. At 14,999 the first undo puts b back and the second finds
// nothing to do. At 15,000 both come too late, and the removal is still there to be dropped.
test.each([
  [14_999, 'a b c', false],
  [15_000, 'a c', true],
])('two undos %i ms after a removal leave %s', (now, expected, isExpired) => {
  const { queue, apply, order } = aComposer()
  apply({ type: 'remove', id: 'b' })
  apply({ type: 'undo' }, now)
  apply({ type: 'undo' }, now)
  expect(order()).toBe(expected)
  expect(dropExpiredRemoval(queue, now)).toBe(isExpired)
})

test('a clock that is set back does not keep a removed message', () => {
  const { queue, apply } = aComposer()
  apply({ type: 'remove', id: 'b' })
  // An hour back leaves 3,615,000 ms until the expiry, more than the 15,000 a removal starts with,
  // so it counts as over.
  expect(dropExpiredRemoval(queue, -3_600_000)).toBe(true)
  expect(queue.removed).toBeUndefined()
})

test('a new permission reaches every item but those that may have left', () => {
  const { queue, apply } = aComposer({ items: [aQueueItem({ id: 'x', status: 'uncertain' }), ...items('a', 'b')] })
  apply({ type: 'remove', id: 'b' })
  apply({ type: 'permission', value: 'full', confirmed: true })
  // Confirming the same value again must not raise the revision a second time.
  apply({ type: 'permission', value: 'full', confirmed: true })
  apply({ type: 'undo' })
  // The uncertain x keeps 0. The removed b was restamped while it was out of the list, so the undo
  // brings it back with 1.
  expect(queue.items.map(item => item.permissionRevision)).toEqual([0, 1, 1])
})

/**
 * An edit in progress on a failed item whose model and effort differ from the queue's. Opening it
 * swaps the item's text and settings into the composer, and the draft is then changed, so that
 * each way out of the edit can be told apart by what it keeps.
 */
function anEdit() {
  const submission = { phase: 'preparing', startedAt: 0, permission: 'full' } as const
  const failed = aQueueItem({
    id: 'a',
    text: 'old',
    model: 'm2',
    effort: 'low',
    status: 'failed',
    error: '!',
    submission,
  })
  const composer = aComposer(
    { items: [failed], model: 'm1', effort: 'high' },
    { text: 'half written', expanded: { plan: true } },
  )
  composer.apply({ type: 'edit', id: 'a' })
  expect(composer.draft.text).toBe('old')
  expect(composer.queue.model).toBe('m2')
  expect(composer.queue.effort).toBe('low')
  composer.draft.text = 'new'
  composer.draft.expanded.files = true
  return composer
}

// Saving queues the new text and cancelling the old one, and a second cancel does no harm. After a
// detach the edited item no longer stands in the queue, so enqueueing leaves `new` alone there,
// and the earlier draft returns with `restoreDraft`.
test.each<[ComposerOperation[], string]>([
  [[{ type: 'saveEdit' }], 'new'],
  [[{ type: 'cancelEdit' }], 'old'],
  [[{ type: 'cancelEdit' }, { type: 'cancelEdit' }], 'old'],
  [[{ type: 'detachEdit' }, { type: 'enqueue' }, { type: 'restoreDraft' }], 'new'],
])('after %j the draft from before the edit is back', (operations, queued) => {
  const { queue, draft, apply, order } = anEdit()
  for (const operation of operations) apply(operation)
  expect(order()).toBe(queued)
  // Even a cancelled edit clears the failure, so the item can be sent again.
  expect(queue.items[0]).toMatchObject({ status: 'queued', model: 'm2', effort: 'low' })
  expect(queue.items[0]?.error).toBeUndefined()
  expect(draft.text).toBe('half written')
  expect(queue.model).toBe('m1')
  expect(queue.effort).toBe('high')
  expect(queue.backup).toBeUndefined()
  // What is unfolded in the timeline has nothing to do with the edit.
  expect(draft.expanded).toEqual({ plan: true, files: true })
})

test('an edit that began without a draft leaves none behind', () => {
  const { queue, apply } = aComposer()
  apply({ type: 'edit', id: 'a' })
  apply({ type: 'detachEdit' })
  // An edit is refused while there is a backup, so this one succeeding shows that the detach left
  // none.
  apply({ type: 'edit', id: 'b' })
  expect(queue.editingId).toBe('b')
})

test('a saved edit is a new message, which keeps nothing of the failed attempt', () => {
  const { queue, apply } = anEdit()
  apply({ type: 'saveEdit' })
  // Compares the whole item, so a leftover `submission` or `error` would show. The document gets a
  // fresh id, while the item keeps its own.
  expect(queue.items[0]).toEqual({
    ...aQueueItem({ id: 'a', model: 'm2', effort: 'low' }),
    document: { id: 'new-1', parts: [{ type: 'text', text: 'new' }] },
  })
})

// A send that was still preparing did not leave and becomes failed. Any other, also one without a
// recorded phase, may have arrived and becomes uncertain. The restart replaces the pause for a
// failure, but the user's own pause stays.
test.each([
  ['preparing', null, 'failed', '重启后已暂停，正在核对消息状态。'],
  ['dispatching', '上次执行失败', 'uncertain', '重启后已暂停，正在核对消息状态。'],
  [undefined, '已暂停队列', 'uncertain', '已暂停队列'],
] as const)('a restart finds a send in the phase %s, paused with %s', (phase, paused, status, pausedAfter) => {
  const submission = phase && { phase, startedAt: 0, permission: 'workspace' as const }
  const { queue } = aComposer({ paused, items: [aQueueItem({ status: 'sending', submission }), ...items('b')] })
  repairQueueAfterRestart(queue)
  expect(queue.items.map(item => item.status)).toEqual([status, 'queued'])
  expect(queue.paused).toBe(pausedAfter)
})
