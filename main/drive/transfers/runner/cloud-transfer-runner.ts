/*
 * Turns the window's requests into upload tasks and steers them. A request first gets the
 * signed-in account's store, then wraps a stored id in a new `TransferTask`, and passes that to
 * the one queue or to `EntryControls`. The stores hold what lasts; wrappers are made per request,
 * so tasks are told apart by id, not by object. News goes back through `events`, where `change`
 * carries no data and the listener has to ask again. After slow steps, `requireCurrent` stops a
 * request whose account has changed meanwhile.
 */
import { lstat } from 'node:fs/promises'
import { basename, isAbsolute } from 'node:path'
import {
  type CloudTransferAnswers,
  cloudTransferControls,
  isDriveId,
  isValidDriveName,
  type StartedTransferTask,
} from '../../../../common/drive/index.ts'
import { DesktopError, invalidInput, standardError } from '../../../../common/errors/index.ts'
import { Emitter } from '../../../../lib/pure/emitter.ts'
import { isIntegerBetween, matches, oneOf } from '../../../../lib/pure/records.ts'
import { KeyedQueue } from '../../../../lib/pure/waiting/keyed-queue.ts'
import { type DriveSessionDependencies, openDriveSession } from '../drive-session.ts'
import type { RunDependencies } from '../run/run-context.ts'
import type { BatchMetric } from '../run/run-task.ts'
import { itemOf } from '../tasks/task-records.ts'
import { TransferTaskStore } from '../tasks/task-store.ts'
import { TransferTask } from '../tasks/transfer-task.ts'
import { EntryControls } from './entry-controls.ts'
import { outermostPaths, withRealParents } from './task-roots.ts'
import { TransferQueue } from './transfer-queue.ts'

interface CloudTransferRunnerDependencies extends RunDependencies, DriveSessionDependencies {
  /** Holds a folder for each account. */
  root: string
}

/** Unchecked, as the window sent them. */
interface CreateOptions {
  name?: unknown
  versionNodeId?: unknown
  expectedVersionId?: unknown
}

type Request = Record<string, unknown>

const publishIntervalMs = 300

/** Uploads local files and folders into the drive, as tasks that outlast the process. `README.md` has their states. */
export class CloudTransferRunner {
  /** Both are raised only for the account that is signed in. */
  readonly events = new Emitter<{ change: []; metric: [BatchMetric] }>()
  private readonly stores = new Map<string, Promise<TransferTaskStore>>()
  private readonly lifetime = new AbortController()
  private readonly queue: TransferQueue
  /** By task. A run that began before a decision was stored would end as complete without the entries it brings back. */
  private readonly decisions = new KeyedQueue()
  private publishedAt = Number.NEGATIVE_INFINITY
  private closing?: Promise<void>

  constructor(private readonly dependencies: CloudTransferRunnerDependencies) {
    this.queue = new TransferQueue({
      ...dependencies,
      findAccountKey: () => dependencies.account.findAccountKey(),
      openSession: signal => openDriveSession(dependencies, signal),
      metric: (metric, accountKey) => this.isCurrent(accountKey) && this.events.emit('metric', metric),
    })
  }

  /** The task starts in the background. */
  async create(paths: string[], parentId: unknown, options: CreateOptions = {}): Promise<StartedTransferTask> {
    const { name, versionNodeId, expectedVersionId } = options
    const isValid =
      paths.length > 0 &&
      paths.every(path => matches(path, /^[^\0]+$/) && isAbsolute(path)) &&
      (parentId === null || isDriveId(parentId)) &&
      (name === undefined || isValidDriveName(name)) &&
      (versionNodeId === undefined || isDriveId(versionNodeId)) &&
      (expectedVersionId === undefined || isDriveId(expectedVersionId))
    if (!isValid || this.closing) throw invalidInput('请选择有效来源和云盘目标。')

    const store = await this.currentStore()
    const check = () => this.requireCurrent(store)
    // Links in the parents are resolved first: if `/l` links to `/d`, then `/l/a` and `/d/a` both
    // become `/d/a` and give one root. The check runs between batches, so a long drop stops soon
    // after an account switch.
    const sources = outermostPaths(await withRealParents(paths, check), process.platform)
    if (versionNodeId) await requireOneFile(sources)
    // The last look at the account. From here to `enqueue` nothing awaits, so the task can't land
    // in the store of someone who has just left.
    check()
    const roots = sources.map(path => ({ path, name: name ?? basename(path) }))
    // One source lends its name, and three give `3 个上传来源`. Without a given `name`, the root folder
    // `/` has an empty base name and falls back to the count.
    const taskName = (roots.length === 1 && roots[0]?.name) || `${roots.length} 个上传来源`
    const { id } = store.create({ name: taskName, roots, parentId, versionNodeId, expectedVersionId })
    this.queue.enqueue(this.taskIn(store, id))
    return { kind: 'transfer-task', taskId: id }
  }

  async list({ offset }: Request = {}): Promise<CloudTransferAnswers['list']> {
    return { tasks: (await this.currentStore()).list(checkedOffset(offset)) }
  }

  async items({ taskId, offset, failuresOnly }: Request): Promise<CloudTransferAnswers['items']> {
    const task = await this.readTask(taskId)
    const { entries, total } = task.store.uiPage(task.id, checkedOffset(offset), failuresOnly === true)
    const { roots } = task.read()
    return { total, items: entries.map(entry => itemOf(roots, entry)) }
  }

  async control({ taskId, action: asked, seq, all }: Request): Promise<Record<string, never>> {
    const task = await this.readTask(taskId)
    const action = oneOf(asked, cloudTransferControls)
    if (!action || !(seq === undefined || isIntegerBetween(seq, 0))) throw invalidInput('无效传输控制。')
    try {
      // These two skip the queue of decisions, so that they take effect while a long retry still
      // goes through its entries.
      if (action === 'pause') this.queue.pause(task)
      else if (action === 'cancel') this.queue.cancel(task)
      else {
        await this.decisions.run(task.id, async () => {
          // Checked inside the turn, since a decision ahead of this one may have started the task.
          this.requireStandstill(task)
          // A skip or a conflict's answer is only stored; the task goes on with the next resume or
          // retry.
          if (action !== 'resume') await this.controlsOf(task).apply(action, { seq, all: all === true })
          // A long retry leaves time for a cancel.
          if (['resume', 'retry'].includes(action) && task.read().phase !== 'cancelled') this.queue.enqueue(task)
        })
      }
      return {}
    } finally {
      // Also after a failure: the entries of a batch that came before it keep their new state.
      task.publish({ force: true })
    }
  }

  /** Points a file's entry at another local file. */
  async reselect(taskId: unknown, seq: unknown, chosenPath: string): Promise<void> {
    const refusal = () => invalidInput('请先暂停并选择一个文件。')
    const task = await this.findTask(taskId)
    if (!task) throw refusal()
    await this.decisions.run(task.id, () => {
      const entry = isIntegerBetween(seq, 0) ? task.store.findEntry(task.id, seq) : undefined
      if (entry?.kind !== 'file' || this.queue.isActive(task)) throw refusal()
      return this.controlsOf(task).reselect(entry, chosenPath)
    })
    task.publish({ force: true })
  }

  /** Settles when nothing runs any more. */
  async pauseAll(): Promise<void> {
    // Cleanups stop too. Unlike after `close`, the runner can be used again.
    this.queue.pauseAll()
    await this.idle()
  }

  idle(): Promise<void> {
    return this.queue.idle()
  }

  close(): Promise<void> {
    this.lifetime.abort(new DesktopError('CLOUD_PAUSED', '传输已暂停。'))
    // The stores close last, because runs and cleanups write to them until they end. One that
    // failed to open has nothing to close, and `allSettled` keeps it from holding up the others. A
    // second call gets the same promise.
    this.closing ??= this.queue.close().then(async () => {
      const opened = await Promise.allSettled(this.stores.values())
      for (const store of opened) {
        if (store.status === 'fulfilled') store.value.close()
      }
      this.stores.clear()
    })
    return this.closing
  }

  /**
   * A task that merely waits passes, as no run is reading its entries yet.
   */
  private requireStandstill(task: TransferTask): void {
    if (this.queue.isActive(task)) throw new DesktopError('BUSY', '请先暂停任务，再处理未完成项目。')
    if (task.read().phase === 'cancelled') {
      throw new DesktopError('CLOUD_TASK_CANCELLED', '已取消的任务不能继续，请重新选择。')
    }
  }

  /**
   * The session opens only when an action asks for it, and must belong to the account that owns
   * the task.
   */
  private controlsOf(task: TransferTask): EntryControls {
    return new EntryControls(task, async () => {
      const session = await openDriveSession(this.dependencies, this.lifetime.signal)
      return session.requireAccount(task.store.accountKey)
    })
  }

  private async readTask(taskId: unknown): Promise<TransferTask> {
    const task = await this.findTask(taskId)
    if (!task) throw new DesktopError('CLOUD_TASK_NOT_FOUND', '未找到当前账户的传输任务。')
    return task
  }

  /**
   * An id that isn't text and one that the store doesn't know both give undefined, so each caller
   * picks its own error.
   */
  private async findTask(taskId: unknown): Promise<TransferTask | undefined> {
    const store = await this.currentStore()
    return typeof taskId === 'string' && store.findTask(taskId) ? this.taskIn(store, taskId) : undefined
  }

  private taskIn(store: TransferTaskStore, taskId: string): TransferTask {
    return new TransferTask(store, taskId, options => {
      const now = performance.now()
      // After a publish at 1000 ms, one at 1300 is dropped and one at 1301 goes out. What must be
      // seen, such as the end of a run, is forced.
      if (!options?.force && now - this.publishedAt <= publishIntervalMs) return
      this.publishedAt = now
      if (this.isCurrent(store.accountKey)) this.events.emit('change')
    })
  }

  private async currentStore(): Promise<TransferTaskStore> {
    const { root, account, clock } = this.dependencies
    this.lifetime.signal.throwIfAborted()
    const accountKey = account.accountKey()
    const opening = this.stores.get(accountKey) ?? TransferTaskStore.open(root, accountKey, clock)
    // The promise is stored before the await, so that requests which arrive during the opening
    // share one database. A failed opening is taken out again, or it would fail the account's
    // later requests too.
    this.stores.set(accountKey, opening)
    const store = await opening.catch(error => {
      this.stores.delete(accountKey)
      throw error
    })
    this.requireCurrent(store)
    return store
  }

  private requireCurrent({ accountKey }: TransferTaskStore): void {
    this.lifetime.signal.throwIfAborted()
    if (!this.isCurrent(accountKey)) throw standardError('SESSION_CHANGED')
  }

  /**
   * When nobody is signed in, the key is undefined and matches no store.
   */
  private isCurrent(accountKey: string): boolean {
    return accountKey === this.dependencies.account.findAccountKey()
  }
}

function checkedOffset(offset: unknown = 0): number {
  if (!isIntegerBetween(offset, 0)) throw invalidInput('无效页码。')
  return offset
}

/**
 * Called after repeats are gone, so one file chosen twice passes. `lstat` doesn't follow links, so
 * a link to a file is refused.
 */
async function requireOneFile([path, ...others]: string[]): Promise<void> {
  if (path && others.length === 0 && (await lstat(path)).isFile()) return
  throw new DesktopError('CLOUD_VERSION_DIRECTORY_UNSUPPORTED', '新版本只支持一个普通文件。')
}
