/*
 * Applies one operation of the user to a composer queue and its draft. `applyQueueOperation` picks
 * the rule by the operation's type, and the rule writes into the objects of the target it was
 * handed. The rules written out here make their checks before their first write, so a refusal
 * leaves nothing half done. Editing is delegated to `item-edit.ts`, and finding items to
 * `queue-items.ts`.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isExecutionPermission } from '../../../common/settings/index.ts'
import {
  type ComposerOperation,
  type ComposerQueue,
  type DraftContent,
  pauseReasons,
} from '../../../common/workbench/index.ts'
import { beginEdit, cancelEdit, detachEdit, restoreDraft, saveEdit } from './item-edit.ts'
import { checkEffort, checkModelId } from './message-checks.ts'
import { enqueueDraft, findItem, hasUncertainItem, takeOut, uncertainItem, unlockedItem } from './queue-items.ts'
import { restampPermission, undoMs } from './queue-repair.ts'

export interface OperationTarget {
  queue: ComposerQueue
  draft: DraftContent
  now: number
  newId(): string
}

/** Sending waits for the runtime, so it is no rule of this table. */
type RuleType = Exclude<ComposerOperation['type'], 'sendNow' | 'sendEditedNow' | 'dispatch'>
type OperationOf<Type> = Extract<ComposerOperation, { type: Type }>
type Rule<Operation> = (target: OperationTarget, operation: Operation) => unknown

/**
 * The mapped type demands a rule for every type in `RuleType`, so a new operation without one
 * doesn't compile.
 */
const rules: { [Type in RuleType]: Rule<OperationOf<Type>> } = {
  enqueue: ({ queue, draft, newId }) => enqueueDraft(queue, draft, newId),
  model: ({ queue }, { value }) => {
    queue.model = checkModelId(value)
  },
  effort: ({ queue }, { value }) => {
    queue.effort = checkEffort(value)
  },
  permission: changePermission,
  confirmPermission: requeue,
  pause: ({ queue }) => {
    queue.paused = pauseReasons.byUser
  },
  resume,
  move,
  remove,
  undo,
  edit: ({ queue, draft }, { id }) => beginEdit(queue, draft, id),
  saveEdit: ({ queue, draft, newId }) => saveEdit(queue, draft, newId()),
  cancelEdit: ({ queue, draft }) => cancelEdit(queue, draft),
  detachEdit: ({ queue }) => detachEdit(queue),
  restoreDraft: ({ queue, draft }) => restoreDraft(queue, draft),
  // Leaves no `removed` entry, so unlike a removal this can't be undone.
  resolveAccepted: ({ queue }, { id }) => takeOut(queue, uncertainItem(queue, id)),
}

/** Changes queue and draft in place, or refuses and changes nothing. Raising the revision is left to the caller. */
export function applyQueueOperation(target: OperationTarget, operation: ComposerOperation): void {
  // An own key is required, since a type such as `constructor` would otherwise find an inherited
  // function.
  if (!Object.hasOwn(rules, operation.type)) throw invalidInput('无效队列操作。')
  const rule = rules[operation.type as RuleType] as Rule<ComposerOperation>
  rule(target, operation)
}

function changePermission({ queue }: OperationTarget, { value, confirmed }: OperationOf<'permission'>): void {
  if (!isExecutionPermission(value)) throw invalidInput('无效权限。')
  if (value !== 'workspace' && confirmed !== true) {
    throw new DesktopError('CONFIRM_REQUIRED', '完全访问允许本机文件与命令操作，请明确确认。')
  }
  // The revision counts real changes. Choosing the same value again leaves it, but still restamps
  // items that are behind.
  if (value !== queue.permission) {
    queue.permission = value
    queue.permissionRevision++
  }
  restampPermission(queue)
}

function requeue({ queue }: OperationTarget, { id }: OperationOf<'confirmPermission'>): void {
  const item = unlockedItem(queue, id)
  item.permissionRevision = queue.permissionRevision
  item.status = 'queued'
  delete item.error
}

function resume({ queue }: OperationTarget): void {
  if (hasUncertainItem(queue)) throw new DesktopError('QUEUE_UNCERTAIN', '请先核对发送结果未知的消息。')
  queue.paused = null
}

function move({ queue }: OperationTarget, { id, beforeId }: OperationOf<'move'>): void {
  const item = unlockedItem(queue, id)
  if (item.status === 'editing') throw new DesktopError('QUEUE_LOCKED', '编辑完成后再调整顺序。')
  // Otherwise the item would be taken out before its own index is looked up: a before a in a b c
  // would get -1 and end as b a c.
  if (beforeId === id) return
  // `null` means the end of the queue, `undefined` an id that isn't there.
  const next = beforeId ? findItem(queue, beforeId) : null
  if (next === undefined) throw invalidInput('排序目标不存在。')
  // Taken out first, so the index counts in the shortened list: a before c in a b c finds c at 1
  // and gives b a c.
  takeOut(queue, item)
  queue.items.splice(next ? queue.items.indexOf(next) : queue.items.length, 0, item)
}

function remove({ queue, now }: OperationTarget, { id }: OperationOf<'remove'>): void {
  const item = unlockedItem(queue, id)
  if (item.status === 'editing') throw new DesktopError('QUEUE_LOCKED', '请先完成或取消编辑。')
  // The index has to be read before the item is taken out. A second removal replaces the first,
  // which then can't be undone.
  queue.removed = { item, index: queue.items.indexOf(item), expires: now + undoMs }
  takeOut(queue, item)
}

function undo({ queue, now }: OperationTarget): void {
  if (!queue.removed || queue.removed.expires <= now) return
  // If the queue has become shorter than the index, `splice` appends the item.
  queue.items.splice(queue.removed.index, 0, queue.removed.item)
  delete queue.removed
}
