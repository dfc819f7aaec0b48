/*
 * Keeps the tasks that copy received shares into the drive, and moves a task on by one step per
 * request. `start` stores the task and hands over to `step`, which reads or creates the service's
 * copy, checks the answer against the task, saves it and then asks for the next part or for
 * cancelling. What fails in that exchange leaves a paused task with its error; an invalid id, an
 * unknown task or a failing store is thrown.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import {
  isNestedPath,
  isServiceId,
  isSettled,
  isShareId,
  maxShareTitleLength,
  type ShareCopyTask,
} from '../../../common/sharing/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'
import { type ServiceRecord, type ShareCall, sentenceOf, shareKey } from '../share-call.ts'
import { makeRoom, type ShareDrafts, StoredList } from '../stored-list.ts'
import { checkLibraryCopy, copyUnconfirmed } from './library-copy.ts'

type CopyStep = 'start' | 'resume' | 'cancel' | 'status'

const maxTasks = 50

export const invalidCopyTask = () => invalidInput('保存任务无效。')

/** Saves received shares into the drive. The window asks for each step; a failed step is an answer, not an error. */
export class CopyOutbox {
  private readonly store: StoredList<ShareCopyTask>

  constructor(
    drafts: ShareDrafts,
    private readonly clock: Clock,
  ) {
    this.store = new StoredList(drafts, 'share-copy-outbox', parseTasks)
  }

  async list(call: ShareCall): Promise<{ copies: ShareCopyTask[] }> {
    // New tasks are appended, so the reversed list begins with the latest.
    return { copies: (await this.store.read(call)).toReversed() }
  }

  /** Stores the task before the service hears of it. The same id again goes on with the same copy. */
  async start(request: Record<string, unknown>, call: ShareCall): Promise<{ copy: ShareCopyTask }> {
    const tasks = await this.store.read(call)
    const now = this.clock.now()
    // Built for a known id too, to check the request and compare its source; the stored task and
    // its progress stay as they are.
    const task = newTask(request, now)
    const known = tasks.find(({ id }) => id === task.id)
    if (known && (known.deliveryId !== task.deliveryId || known.nestedPath !== task.nestedPath)) {
      throw new DesktopError('SHARE_CONFLICT', '保存任务已用于其他内容。')
    }
    if (!known) {
      // Full means 50 before the new task is added, so with 49 stored it still fits.
      const kept = makeRoom(tasks, now, each => each.length >= maxTasks)
      if (!kept) throw new DesktopError('SHARE_OUTBOX_FULL', '请先处理未完成的保存任务。')
      await this.store.write(call, [...kept, task])
    }
    return this.step('start', task.id, call)
  }

  async step(step: CopyStep, id: unknown, call: ShareCall): Promise<{ copy: ShareCopyTask }> {
    const tasks = await this.store.read(call)
    if (!isShareId(id)) throw invalidCopyTask()
    const stored = tasks.find(task => task.id === id)
    if (!stored) throw new DesktopError('SHARE_NOT_FOUND', '保存任务不存在。')
    // Asking for the status must not create anything, and without a `copyId` the request below
    // would create the copy.
    if (isSettled(stored) || (step === 'status' && !stored.copyId)) return { copy: stored }
    let copy = stored
    // Writes whatever `copy` holds when it is called, into the list read above. Steps on the same
    // list must therefore not overlap.
    const save = () => this.store.write(call, tasks.with(tasks.indexOf(stored), copy))
    try {
      copy = checkLibraryCopy(copy, await readOrCreate(copy, call))
      // Saved before the next request, so that the `copyId` and the progress outlast a failure of
      // it.
      await save()
      if (isSettled(copy) || step === 'start' || step === 'status') return { copy }
      const before = copy.next
      // The index names the part that is asked for. If the answer for part 3 was lost, the read
      // above has already moved `next` to 4, so 4 is sent and 5 expected back.
      const [action, body] = step === 'cancel' ? ['cancel', {}] : ['next', { expected_index: before }]
      copy = checkLibraryCopy(copy, await call.post(`library-copies/${copy.copyId}/${action}`, shareKey(id), body))
      // `checkLibraryCopy` accepts an unchanged index, so standing still has to be caught here.
      if (step === 'resume' && copy.status !== 'cancelled' && copy.next !== before + 1) {
        throw copyUnconfirmed('保存进度没有前进，请刷新后继续。')
      }
    } catch (error) {
      // `copy` holds the last answer that passed the check, so the progress made so far is kept.
      copy = { ...copy, status: 'paused', error: sentenceOf(error, '保存结果未确认，继续前会先查询状态。') }
    }
    await save()
    return { copy }
  }
}

/** Under the task's key, the service finds the copy that an earlier request made, whose answer was lost. */
function readOrCreate(
  { id, copyId, deliveryId, nestedPath = '' }: ShareCopyTask,
  call: ShareCall,
): Promise<ServiceRecord> {
  if (copyId) return call.get(`library-copies/${copyId}`)
  return call.post(`shares/${deliveryId}/library-copy`, shareKey(id), { nested_path: nestedPath })
}

function newTask({ id, deliveryId, nestedPath, title }: Record<string, unknown>, now: number): ShareCopyTask {
  if (!isShareId(id)) throw invalidCopyTask()
  const isSource = isServiceId('delivery', deliveryId) && (nestedPath === undefined || isNestedPath(nestedPath))
  if (!isSource || !isTextBetween(title, 0, maxShareTitleLength)) throw invalidInput('保存来源无效。')
  const createdAt = new Date(now).toISOString()
  // A `total` of 0 stands for not yet known; the first answer of the service sets it.
  return { id, deliveryId, ...(nestedPath && { nestedPath }), title, createdAt, status: 'pending', next: 0, total: 0 }
}

function parseTasks(stored: unknown): ShareCopyTask[] {
  // One bad entry refuses the whole list, since leaving it out would erase it with the next write.
  if (!Array.isArray(stored) || !stored.every(task => isShareId(fieldsOf(task).id))) {
    throw new DesktopError('SHARE_STORE_INVALID', '保存记录暂不可用，请保留本地数据。')
  }
  // A task moves only when a step is asked for, so none is running when it is read from the store.
  return stored.map(task => (task.status === 'running' ? { ...task, status: 'paused' } : task))
}
